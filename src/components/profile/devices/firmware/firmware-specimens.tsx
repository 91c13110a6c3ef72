import { useState } from "react";
import { type Upgrade, type RuntimeStatus, useDeviceOtaStore } from "#src/stores/device-ota/store.ts";
import { InstallView } from "./install-view.tsx";

const upgrade: Upgrade = { updatedAt: 0, target: "4.3.0", from: "4.2.0", sawInstalling: true, isSilent: false };

/** Each state in which a device can be seen while it is upgraded. */
const STATES: Readonly<Record<string, { status?: RuntimeStatus; upgrade?: Partial<Upgrade> }>> = {
  Asked: { status: { state: "downloaded", percent: 100 } },
  Preparing: { status: { state: "upgrading", stage: "preparing", percent: 4 } },
  Installing: { status: { state: "upgrading", stage: "installing", percent: 62 } },
  Finishing: { status: { state: "upgrading", stage: "finalizing", percent: 96 } },
  Restarting: { status: { state: "rebooting", rebooting: true } },
  "Going back": { status: { state: "rolling_back" } },
  Silent: { upgrade: { isSilent: true } },
};

function seed(): true {
  const { change } = useDeviceOtaStore.getState();
  for (const [name, { status }] of Object.entries(STATES)) change(name, { status });
  return true;
}

export function FirmwareSpecimens() {
  useState(seed);
  return (
    <main className="mx-auto grid h-screen max-w-180 gap-16 overflow-y-auto bg-surface px-10 py-12">
      {Object.entries(STATES).map(([name, state]) => (
        <section key={name} aria-label={name}>
          <h2 className="mb-4 text-footnote font-medium text-tertiary">{name}</h2>
          <InstallView sn={name} name="Study" upgrade={{ ...upgrade, ...state.upgrade }} />
        </section>
      ))}
    </main>
  );
}
