import { act, renderHook } from "@testing-library/react";
import { afterEach, expect, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { type DeviceBinding, useRelayStore } from "#src/stores/relay/index.ts";
import { tokenStorage } from "#src/utils/session/index.ts";
import { connectAutomatically, useAutomaticConnection } from "./automatic-connection.ts";

const PREFERRED = "morvane_preferred_device_sn";
const bound = (device_sn: string): DeviceBinding => ({ id: device_sn, user_id: "u", device_sn });
const [hall, cabin] = [bound("HALL-1"), bound("CABIN-1")];

afterEach(() => {
  tokenStorage.clear();
  localStorage.clear();
  useRelayStore.setState(useRelayStore.getInitialState(), true);
  useConnectionStore.setState(useConnectionStore.getInitialState(), true);
});

type Case = {
  name: string;
  signedIn?: false;
  known?: DeviceBinding[];
  /** What the cloud lists; null is an answer that isn't authoritative. */
  listed?: DeviceBinding[] | null;
  preferred?: string;
  /** The workspace closes while the list is on its way. */
  closes?: true;
  connects: string[];
  keeps?: string;
};

test.each<Case>([
  { name: "signed out, nothing is asked", signedIn: false, listed: [hall], connects: [] },
  {
    name: "a known device needs no list",
    known: [hall, cabin],
    preferred: "cabin-1",
    connects: ["CABIN-1"],
    keeps: "cabin-1",
  },
  { name: "the first of the known ones", known: [hall, cabin], connects: ["HALL-1"] },
  {
    name: "the preferred one of the list",
    listed: [hall, cabin],
    preferred: "CABIN-1",
    connects: ["CABIN-1"],
    keeps: "CABIN-1",
  },
  { name: "a preferred device that is gone is forgotten", listed: [hall], preferred: "CABIN-1", connects: ["HALL-1"] },
  {
    name: "a list that may be incomplete decides nothing",
    listed: null,
    preferred: "CABIN-1",
    connects: [],
    keeps: "CABIN-1",
  },
  { name: "closed meanwhile", listed: [hall], preferred: "CABIN-1", closes: true, connects: [], keeps: "CABIN-1" },
  { name: "no device at all", listed: [], connects: [] },
])("$name", async ({ signedIn = true, known = [], listed = [], preferred, closes = false, connects, keeps = null }) => {
  if (signedIn) tokenStorage.setTokens("access", "refresh", "", 3600);
  if (preferred) localStorage.setItem(PREFERRED, preferred);
  const connected: string[] = [];
  let isOpen = true;
  useRelayStore.setState({
    devices: known,
    refreshDevices: async () => {
      isOpen = !closes;
      return { authoritative: listed !== null, bindings: listed ?? [hall] };
    },
    connectToDevice: async (deviceSn) => connected.push(deviceSn) > 0,
  });
  await connectAutomatically(() => isOpen);
  expect([connected, localStorage.getItem(PREFERRED)]).toEqual([connects, keeps]);
});

test("an open workspace whose device had left the account goes on with it when it is back", async () => {
  tokenStorage.setTokens("access", "refresh", "", 3600);
  const connected: string[] = [];
  const connectToDevice = async (deviceSn: string) => {
    useConnectionStore.setState({ targetSn: deviceSn });
    return connected.push(deviceSn) > 0;
  };
  useRelayStore.setState({ devices: [hall], connectToDevice });
  const { result } = renderHook(useAutomaticConnection);
  await expect.poll(() => result.current).toBe(true);
  await act(async () => {
    useConnectionStore.setState({ targetSn: null });
    useRelayStore.setState({ devices: [] });
  });
  expect(connected).toEqual(["HALL-1"]);
  await act(async () => useRelayStore.setState({ devices: [hall] }));
  expect(connected).toEqual(["HALL-1", "HALL-1"]);
});
