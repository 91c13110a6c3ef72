import { cn } from "#src/components/ui/class-names.ts";
import { ProfileSettingRow } from "#src/components/ui/settings/rows.tsx";
import { Switch } from "#src/components/ui/switch.tsx";

type SwitchRowProps = {
  label: string;
  checked: boolean;
  disabled?: boolean;
  loading?: boolean;
  onCheckedChange: (checked: boolean) => void;
};

export const SwitchRow = ({ label, disabled = false, loading = false, ...control }: SwitchRowProps) => (
  <div className={cn("border-b border-line last:border-b-0", disabled && !loading && "opacity-60")}>
    <ProfileSettingRow
      label={<span className="block truncate">{label}</span>}
      control={<Switch ariaLabel={label} disabled={disabled} loading={loading} {...control} />}
    />
  </div>
);
