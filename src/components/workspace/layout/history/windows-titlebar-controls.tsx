import { useContext, useLayoutEffect, useState } from "react";
import { GateClosed } from "../gate/gate-closed.ts";
import { RailToggle } from "../rail/rail-top.tsx";
import { WindowsHistoryButtons } from "./windows-history-buttons.tsx";

/** Fills the slot of the title bar, which is drawn beside the workspace. */
export function WindowsTitlebarControls() {
  const [slot, setSlot] = useState<Element | null>(null);
  const isClosed = useContext(GateClosed);
  // oxlint-disable-next-line react/set-state-in-effect -- the slot exists only once both are in the page
  useLayoutEffect(() => setSlot(document.getElementById("desktop-rail-toggle-slot")), []);
  return slot && <WindowsHistoryButtons target={slot} suspended={isClosed} railToggle={<RailToggle />} />;
}
