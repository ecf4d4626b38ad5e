import { Toaster as Control } from "sonner";
import { useTheme } from "./theme.tsx";

export { toast } from "sonner";

/** Where notices appear, bottom right. Every page has one. */
export function Toaster() {
  const { resolved } = useTheme();
  return (
    <Control
      theme={resolved}
      position="bottom-right"
      offset={16}
      gap={8}
      closeButton
      toastOptions={{ classNames: { toast: "kit-toast", description: "kit-toast-description" } }}
    />
  );
}
