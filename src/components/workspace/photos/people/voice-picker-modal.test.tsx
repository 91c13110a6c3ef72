import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { clientForTest } from "#test/support/device-client.ts";
import { VoicePickerModal } from "./voice-picker-modal.tsx";

test("a voice that another search doesn't find isn't the one that is linked", async () => {
  const { client } = await clientForTest();
  onTestFinished(cleanup);
  const people = ["Ada", "Ben", "Cleo", "Dan", "Eva", "Finn"].map((name, at) => ({
    id: at + 1,
    name,
    meeting_count: 1,
  }));
  const speaking = { ...client, getVoiceFaceVoiceCandidatePage: async () => ({ people }) } as unknown as typeof client;
  render(
    <KitProvider>
      <VoicePickerModal client={speaking} name="Ada" onPick={async () => true} onClose={() => {}} />
    </KitProvider>,
  );
  fireEvent.click(await screen.findByRole("button", { name: /^Ada/ }));
  const link = screen.getByRole<HTMLButtonElement>("button", { name: "Link" });
  expect(link.disabled).toBe(false);
  fireEvent.change(screen.getByRole("textbox", { name: "Search" }), { target: { value: "Ben" } });
  expect(link.disabled).toBe(true);
});
