import { create } from "zustand";
import { snKey } from "#shared/device-serial.ts";

/** An app that this page installs or updates, or whose installation it follows. */
export type InstallState = { percent: number | null; operation: "install" | "update" };
/** How the last one ended, until the lists have caught up. */
export type InstallMark = { kind: "installed"; slug: string; percent: number | null } | { kind: "failed" };

type Register = {
  installStates: ReadonlyMap<string, InstallState>;
  installMarks: ReadonlyMap<string, InstallMark>;
};
/** One for all screens of the page. */
export const useInstallRegister = create<Register>(() => ({ installStates: new Map(), installMarks: new Map() }));

export const installKey = (deviceSn: string, id: string): string => `${snKey(deviceSn)} ${id}`;

function changed<Value>(map: ReadonlyMap<string, Value>, key: string, value: Value | null) {
  const before = map.get(key) ?? null;
  if (JSON.stringify(before) === JSON.stringify(value)) return map;
  const next = new Map(map);
  if (value === null) next.delete(key);
  else next.set(key, value);
  return next;
}

export function setInstalling(key: string, state: InstallState | null): void {
  const { installStates } = useInstallRegister.getState();
  const next = changed(installStates, key, state);
  if (next !== installStates) useInstallRegister.setState({ installStates: next });
}

export function setInstallMark(key: string, mark: InstallMark | null): void {
  const { installMarks } = useInstallRegister.getState();
  const next = changed(installMarks, key, mark);
  if (next !== installMarks) useInstallRegister.setState({ installMarks: next });
}

export const installStateOf = (key: string): InstallState | undefined =>
  useInstallRegister.getState().installStates.get(key);
