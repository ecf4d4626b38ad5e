/** The frame of a card in a message. */
export const CARD = "my-1 rounded-lg border border-line bg-raised shadow-low";
