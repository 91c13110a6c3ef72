import { expect, test } from "vitest";
import { connectedPage } from "#test/support/connected-page.ts";
import { useConnectionStore } from "../../connection/index.ts";
import { tellAbandoned } from "./abandoned.ts";

test("a device hears that a recording never comes, but not of one that it has", async () => {
  const { device } = await connectedPage();
  const deviceSn = device.sn;
  const client = useConnectionStore.getState().result?.client ?? expect.fail();
  const { id: meetingId } = await client.createMeeting({ title: "Roof", summary_lang: "en", started_at: 1 });
  const heard = async () => (await client.getMeeting(meetingId)).error_code;
  await tellAbandoned({ deviceSn, meetingId, replacesAudio: "/Records/old.webm" });
  expect(await heard()).toBeFalsy();
  await tellAbandoned({ deviceSn, meetingId });
  expect(await heard()).toBe("client_upload_abandoned");

  const known = (await client.listMeetings()).find((meeting) => meeting.audio_path) ?? expect.fail();
  await tellAbandoned({ deviceSn, meetingId: known.id });
  expect((await client.getMeeting(known.id)).error_code).toBe(known.error_code);
});
