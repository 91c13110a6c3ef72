import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test, vi } from "vitest";
import { normalizeMeeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { MeetingTitle } from "./title.tsx";

test("a title that the device hasn't taken is there for another try", async () => {
  const updateMeeting = vi.fn(() => Promise.reject(new Error("away")));
  useConnectionStore.setState({ result: connectionTo("MVT1", { updateMeeting }) });
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  render(<MeetingTitle meeting={normalizeMeeting({ id: "m1", status: "done", title: "Monday" })!} />);
  const press = () => fireEvent.click(screen.getByRole("button"));
  const field = () => screen.getByRole<HTMLInputElement>("textbox");
  press();
  fireEvent.change(field(), { target: { value: "Roof, second offer" } });
  fireEvent.blur(field());
  await expect.poll(() => updateMeeting.mock.settledResults.length).toBe(1);
  press();
  expect(field().value).toBe("Roof, second offer");
  // Who gives it up has the old one again.
  fireEvent.keyDown(field(), { key: "Escape" });
  press();
  expect(field().value).toBe("Monday");
});
