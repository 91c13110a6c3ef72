import { NoDeviceState } from "#src/components/workspace/chat/surface/dead-ends.tsx";
import { useSettingsNav } from "../settings/use-settings-nav.ts";

/** Stands where the device would have something to show, for an account that has none. */
export function NoDevice() {
  const { gotoSection } = useSettingsNav();
  return <NoDeviceState onConnect={() => gotoSection("connect-device")} />;
}
