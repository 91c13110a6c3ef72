import { act, cleanup, fireEvent, screen, waitFor } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { useRelayStore } from "#src/stores/relay/index.ts";
import { followLeftDevice, useLeftDevice } from "#src/stores/relay/left-device.ts";
import { useWaiting } from "#src/utils/waiting.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { signedInPage } from "#test/support/signed-in-page.ts";
import { ledElsewhere } from "./led-elsewhere.ts";
import { WaysBack } from "./ways-back.ts";

const [study, cabin] = ["Study", "Cabin"].map((name) => ({
  id: name,
  device_sn: `MT-${name.toUpperCase()}`,
  user_id: "a",
  device_name: name,
  name,
})) as unknown as ReturnType<typeof useRelayStore.getState>["devices"];

test("whoever was led to another device finds back, and one that was left in silence is offered when it answers, also after a restart", async () => {
  await signedInPage();
  const switchToDevice = vi.fn(async () => true);
  const probeDeviceReachability = vi.fn(async () => ({
    outcome: "unreachable" as "reachable" | "unreachable",
    checkedAt: 0,
  }));
  useRelayStore.setState({ devices: [study!, cabin!], switchToDevice, probeDeviceReachability });
  let follow = followLeftDevice();
  onTestFinished(() => {
    follow();
    cleanup();
    useRelayStore.setState(useRelayStore.getInitialState(), true);
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
    useLeftDevice.setState({ sn: undefined, isBack: false });
  });
  await renderInRouter(<WaysBack />);
  act(() => ledElsewhere.tell({ from: study, to: cabin! }));
  await screen.findByText("You’re on Cabin now");
  fireEvent.click(screen.getByRole("button", { name: "Back to Study" }));
  expect(switchToDevice).toHaveBeenCalledWith(study!.device_sn, expect.anything());

  const go = (sn: string) =>
    act(() => {
      useRelayStore.setState({ switchingDeviceSn: sn });
      useConnectionStore.setState({ phase: "connected", targetSn: sn, result: connectionTo(sn, { deviceSn: sn }) });
      useRelayStore.setState({ switchingDeviceSn: null });
    });
  const { device_sn: studySn } = study!;
  act(() => useConnectionStore.setState({ phase: "failed", targetSn: studySn, result: null }));
  go(cabin!.device_sn);
  expect(useLeftDevice.getState()).toEqual({ sn: studySn, isBack: false });
  follow();
  probeDeviceReachability.mockResolvedValue({ outcome: "reachable", checkedAt: 0 });
  act(() => void (follow = followLeftDevice()));
  await waitFor(() => expect(useWaiting.getState().rows.map(({ says }) => says())).toEqual(["Study is back"]));
  go(studySn);
  await waitFor(() => expect(useWaiting.getState().rows).toEqual([]));
});
