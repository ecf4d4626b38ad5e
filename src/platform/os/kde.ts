export const onKde = (): boolean => /\bKDE\b/i.test(process.env.XDG_CURRENT_DESKTOP ?? "");
