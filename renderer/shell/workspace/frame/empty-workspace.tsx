import { Clapperboard } from "lucide-react";
import { Centered } from "../../kit/index.ts";

export const EmptyWorkspace = () => (
  <Centered>
    <Clapperboard size={32} strokeWidth={1.5} />
    No videos in this workspace yet
  </Centered>
);
