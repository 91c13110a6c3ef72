import { act, cleanup, fireEvent, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { renderInRouter } from "#test/support/in-router.tsx";
import { DeviceSubPage } from "./device-sub-page.tsx";

test("what was begun on a device's page is still there when its device has been sought anew", async () => {
  const connect = () =>
    useConnectionStore.setState({
      phase: "connected",
      targetSn: "HALL-1",
      result: connectionTo("HALL-1", { deviceSn: "HALL-1" }),
    });
  connect();
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  await renderInRouter(<DeviceSubPage>{() => <input aria-label="Name" />}</DeviceSubPage>);
  fireEvent.change(screen.getByLabelText("Name"), { target: { value: "Hallw" } });
  act(() => useConnectionStore.setState({ phase: "reconnecting", connectionIntent: "recover", result: null }));
  act(connect);
  expect(screen.getByLabelText<HTMLInputElement>("Name").value).toBe("Hallw");
});
