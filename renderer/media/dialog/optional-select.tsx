import { Select } from "../../shell/kit/index.ts";

interface OptionalSelectProps<Value> {
  /** The accessible name. */
  label: string;
  /** The first option, which stands for no value. */
  none: string;
  options: readonly { value: Value; label: string }[];
  /** One that isn't among the options shows as `none`, and stays until the user chooses. */
  value: Value | undefined;
  onChange: (value: Value | undefined) => void;
  className?: string;
}

export function OptionalSelect<Value extends string | number>({
  none,
  options,
  value,
  onChange,
  ...look
}: OptionalSelectProps<Value>) {
  const all = [{ value: undefined, label: none }, ...options];
  const keyOf = (option: Value | undefined) => JSON.stringify(option ?? null);
  return (
    <Select
      {...look}
      placeholder={none}
      value={all.some((option) => option.value === value) ? keyOf(value) : undefined}
      options={all.map((option) => ({ value: keyOf(option.value), label: option.label }))}
      onChange={(key) => onChange(JSON.parse(key) ?? undefined)}
    />
  );
}
