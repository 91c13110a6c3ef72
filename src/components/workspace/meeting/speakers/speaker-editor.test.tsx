import { cleanup, fireEvent, render, screen } from "@testing-library/react";
import { expect, onTestFinished, test } from "vitest";
import { KitProvider } from "#src/components/ui/kit-provider.tsx";
import { normalizeMeeting } from "#src/services/local-server/domains/meeting-record.ts";
import { useConnectionStore } from "#src/stores/connection/index.ts";
import { connectionTo } from "#test/support/connection-result.ts";
import { SpeakerName } from "./speaker-editor.tsx";
import { MeetingSpeakersProvider, useSpeakers } from "./speakers.tsx";

const Names = () => useSpeakers().tracks.map((track) => <SpeakerName key={track.speaker} track={track} />);

test("a name that was typed is kept by a click elsewhere, and taken back by Escape", async () => {
  const saved: string[] = [];
  const segments_json = JSON.stringify([{ speaker: "0", start: 0, end: 2, text: "Good morning" }]);
  const meeting = normalizeMeeting({ id: "m1", status: "done", segments_json })!;
  const client = {
    deviceSn: "MVT1",
    getMeetingCapabilities: async () => ({ voice_identity: false }),
    getMeeting: async () => meeting,
    updateMeeting: async (_: string, { speaker_names }: { speaker_names: string }) => {
      saved.push(speaker_names);
      return { ...meeting, speaker_names };
    },
  };
  useConnectionStore.setState({ result: connectionTo("MVT1", client) });
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  render(
    <KitProvider>
      <MeetingSpeakersProvider meeting={meeting}>
        <Names />
      </MeetingSpeakersProvider>
    </KitProvider>,
  );
  const type = async (name: string) => {
    fireEvent.click(await screen.findByTitle("Say who it is"));
    fireEvent.change(await screen.findByRole("textbox", { name: "Name" }), { target: { value: name } });
  };
  const closed = () => expect.poll(() => screen.queryByRole("textbox", { name: "Name" })).toBeNull();
  await type("Ben");
  fireEvent.keyDown(screen.getByRole("textbox", { name: "Name" }), { key: "Escape" });
  await closed();
  await type("Anna");
  fireEvent.pointerDown(document.body);
  await closed();
  expect(saved).toEqual([expect.stringContaining("Anna")]);
});

test("whose photos a voice is linked to stays in sight while another name is written", async () => {
  const faces = ["Anna", "Ben"].map((name, at) => ({ id: at + 1, name }));
  const client = {
    deviceSn: "MVT1",
    getMeetingCapabilities: async () => ({ voice_identity: true, speaker_voice_unassign: true }),
    getMeetingVoiceCandidates: async () => [],
    listVoicePeople: async () => [],
    getVoiceFaceFaceCandidatePage: async (words: string) => ({
      people: faces.filter(({ name }) => name.includes(words)),
      create_capability: "identity.voice_face_create_link.v1",
    }),
  };
  useConnectionStore.setState({ result: connectionTo("MVT1", client) });
  onTestFinished(() => {
    cleanup();
    useConnectionStore.setState(useConnectionStore.getInitialState(), true);
  });
  const segments_json = JSON.stringify([{ speaker: "0", start: 0, end: 2, text: "Good morning" }]);
  render(
    <KitProvider>
      <MeetingSpeakersProvider meeting={normalizeMeeting({ id: "m1", status: "done", segments_json })!}>
        <Names />
      </MeetingSpeakersProvider>
    </KitProvider>,
  );
  fireEvent.click(await screen.findByTitle("Say who it is"));
  fireEvent.click(await screen.findByRole("checkbox"));
  const linked = (name: string) =>
    screen.findByRole("button", { name: new RegExp(`^This person in your photos: ?${name}$`) });
  fireEvent.click(await linked("No one in your photos"));
  fireEvent.click(await screen.findByRole("option", { name: "Anna" }));
  for (const name of ["Ben", "Cleo"]) {
    fireEvent.change(screen.getByRole("textbox", { name: "Name" }), { target: { value: name } });
    fireEvent.click(await linked("Anna"));
    const others = name === "Ben" ? ["Ben"] : [];
    const options = () => screen.getAllByRole("option").map(({ textContent }) => textContent);
    await expect.poll(options).toEqual(["No one in your photos", "Anna", ...others]);
    fireEvent.click(await linked("Anna"));
  }
});
