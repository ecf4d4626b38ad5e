import { useEffect, useState, type FormEvent } from "react";
import { api } from "../../../api.ts";
import { Button, FormField, Input, toast, toastError } from "../../kit/index.ts";

/** `current` is the service in use, in the form that the process has given it. */
export function ServiceUrlField({ current }: { current: string }) {
  const [text, setText] = useState(current);
  const [shown, setShown] = useState(current);
  const [defaultUrl, setDefaultUrl] = useState("");
  const [isCustom, setCustom] = useState(false);
  if (current !== shown) {
    setShown(current);
    setText(current);
  }
  useEffect(() => {
    api.account.defaultServiceUrl().then(setDefaultUrl, () => {});
    api.app.getSettings().then(
      ({ serviceUrl }) => setCustom(!!serviceUrl),
      () => {},
    );
  }, [current]);

  const store = async (serviceUrl: string | undefined) => {
    try {
      await api.app.updateSettings({ serviceUrl });
      setCustom(serviceUrl !== undefined);
      toast.success("Service updated");
    } catch (error) {
      toastError(error);
    }
  };
  const wanted = text.trim();
  const save = (event: FormEvent) => {
    event.preventDefault();
    if (wanted !== current) void store(wanted && wanted !== defaultUrl ? wanted : undefined);
  };

  return (
    <form onSubmit={save} className="px-4 py-3.5">
      <FormField
        label="Service URL"
        hint={
          <>
            {isCustom ? (
              <>
                Custom.{" "}
                <button
                  type="button"
                  onClick={() => store(undefined)}
                  className="rounded-xs font-medium text-accent-ink underline underline-offset-2"
                >
                  Reset to {defaultUrl || "default"}
                </button>
              </>
            ) : (
              "Default for this build."
            )}{" "}
            Changing it signs you out.
          </>
        }
      >
        <div className="flex items-center gap-2">
          <Input mono spellCheck={false} value={text} onChange={(event) => setText(event.target.value)} />
          <Button type="submit" disabled={wanted === current} className="h-9!">
            Save
          </Button>
        </div>
      </FormField>
    </form>
  );
}
