import { statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { chatPage } from "../support/chat-page.ts";
import { temporaryFolder } from "../support/temporary-folder.ts";

const CAMERAS = "/api/v1/hardware-connectors/cameras/front-door";

async function open() {
  const chat = await chatPage(
    { turns: [], files: { "/data/user/House/Roof.txt": "slates" } },
    {},
    { keep: temporaryFolder() },
  );
  const { page, home } = chat;
  const device = home.devices[0]!;
  const show = async () => {
    await page.goto("/#/workspace/chat?settings=connectors");
    await page.getByRole("tab", { name: "At home" }).click();
  };
  await show();
  return { ...chat, device, show, dialog: page.getByRole("dialog").last() };
}

test("a part of the picture is watched, and nothing is shown as on that the device hasn't taken on", async () => {
  const { page, device, dialog } = await open();
  await page.getByRole("button", { name: "Settings", exact: true }).last().click();
  await dialog.getByRole("tab", { name: "Watch" }).click();
  await dialog.getByRole("button", { name: "Watch for something" }).click();
  await dialog.getByRole("button", { name: "Only in part of the picture" }).click();
  const zone = dialog.getByRole("button", { name: /^Part of the picture/ });
  await zone.waitFor();
  // A look stores nothing: the camera keeps its login.
  expect(device.things.cameras.get("front-door")?.source_revision).toBe(1);
  const box = (await zone.boundingBox())!;
  const press = (x: number, y: number) => zone.click({ position: { x: box.width * x, y: box.height * y } });
  for (const [x, y] of [
    [0.3, 0.2],
    [0.7, 0.8],
    [0.7, 0.2],
    [0.3, 0.8],
  ] as const)
    await press(x, y);
  const begin = dialog.getByRole("button", { name: "Start", exact: true });
  await dialog.getByText("These lines cross").waitFor();
  expect(await begin.isDisabled()).toBe(true);
  await dialog.getByRole("button", { name: "Start over" }).click();
  await press(0.3, 0.2);
  await press(0.7, 0.2);
  await zone.press("ArrowDown");
  await zone.press("Shift+ArrowDown");
  await zone.press("Enter");
  await dialog.getByRole("button", { name: "Part of the picture with 3 corners" }).waitFor();

  device.watching.fault = "forgets-consent";
  const agree = () => page.getByRole("alertdialog").getByRole("button", { name: "Watch it" }).click();
  await begin.click();
  await agree();
  const people = dialog.getByRole("switch", { name: "People" });
  await dialog.getByRole("alert").waitFor();
  const isOn = () => people.getAttribute("aria-checked");
  const [policy] = device.watching.policies.values();
  expect([await isOn(), policy?.enabled]).toEqual(["false", false]);
  device.watching.fault = undefined;
  await people.click();
  await agree();
  await expect.poll(isOn).toBe("true");
  const job = String([...device.watching.policies.values()][0]?.["schedule_ref"]);

  // The way breaks off after its task has gone.
  const id = policy?.policy_id;
  device.fail(`DELETE ${CAMERAS}/monitoring/policies/${id}`, { status: 500 });
  const remove = dialog.getByRole("button", { name: /^Remove .People/ });
  await remove.click();
  await dialog.getByRole("alert").waitFor();
  await remove.click();
  await people.waitFor({ state: "detached" });
  expect([device.watching.policies.size, job.length > 0]).toEqual([0, true]);
});

test("a notice leads to its picture, and a running recording is told everywhere until it has stopped", async () => {
  const { page, device, dialog, home } = await open();
  const event = await device.watching.notice("front-door");
  const address = (sn: string) =>
    `/#/workspace/chat?settings=connectors&cameraId=front-door&cameraEventId=${event}&cameraDeviceSn=${sn}`;
  await page.goto(address(device.sn));
  await page.locator(`img[alt*="${event}"], img[src^="blob:"]`).first().waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "False alarm" }).click();
  await expect.poll(() => device.watching.events[0]?.["feedback"]).toBe("false_alarm");
  await page.goto(address(home.devices[1]!.sn));
  await page.getByText("Another device noticed this").waitFor();

  // One press records. The next one ends it.
  const recordings = () => [...device.watching.recordings.values()];
  await page.getByRole("button", { name: "Record now" }).click();
  const stop = page.getByRole("region", { name: "Front door" }).getByRole("button", { name: "Stop" });
  await stop.waitFor();
  expect(recordings()).toMatchObject([{ state: "recording", retention_days: 7 }]);
  await stop.click();
  await expect.poll(recordings).toEqual([]);

  await page.getByRole("button", { name: "Settings", exact: true }).last().click();
  await dialog.getByRole("tab", { name: "Recording" }).click();
  await dialog.getByRole("button", { name: "30 days" }).click();
  await dialog.getByRole("button", { name: "Record now" }).click();
  await dialog.getByRole("button", { name: "Stop" }).waitFor();
  expect(recordings()).toMatchObject([{ state: "recording", retention_days: 30 }]);
  await page.goto("/#/workspace/schedules");
  const banner = page.locator("[data-camera-recording-banner]");
  await banner.getByText(/Front door.* is recording/).waitFor();
  const active = "GET /api/v1/hardware-connectors/cameras/recordings/active";
  const damaged = { code: 200, msg: "", data: { recordings: [{ camera_id: "front-door" }] } };
  device.fail(active, { status: 200, json: damaged });
  await banner.getByText("can’t say for certain").waitFor();
  await banner.getByText(/Front door.* is recording/).waitFor();
  await banner.getByRole("button", { name: "Stop" }).click();
  await banner.waitFor({ state: "detached" });
  expect(device.watching.recordings.size).toBe(0);
});

test("what was recorded over midnight is watched, saved and deleted, and a picture that stands still says so", async () => {
  const { page, device, dialog } = await open();
  const card = page.getByRole("region", { name: "Front door" });
  await card.getByText("Live", { exact: true }).waitFor();
  await card.getByRole("button", { name: "Record now" }).click();
  await card.getByRole("button", { name: "Stop" }).waitFor();
  const { watching } = device;
  const [session = ""] = watching.recordings.keys();
  watching.since.set(session, new Date().setHours(0, 0, 0, 0) - 600_000);
  await page.getByRole("button", { name: "Settings", exact: true }).last().click();
  await dialog.getByRole("tab", { name: "Recording" }).click();
  await dialog.getByRole("button", { name: "Stop" }).click();
  const films = dialog.locator("li");
  await expect.poll(() => films.count()).toBe(2);
  expect(await dialog.locator("section h4").count()).toBe(2);

  const oldest = films.last();
  await oldest.getByRole("button", { name: /^Play/ }).click();
  const length = () => oldest.locator("video").evaluate((video: HTMLVideoElement) => video.duration);
  await expect.poll(length).toBeGreaterThan(5);
  const saved = page.waitForEvent("download");
  await oldest.getByRole("button", { name: /^Save/ }).click();
  const copy = join(temporaryFolder(), "film.mp4");
  await (await saved).saveAs(copy);
  expect(statSync(copy).size).toBe(watching.films[1]?.bytes);
  await oldest.getByRole("button", { name: /^Delete/ }).click();
  await page.getByRole("alertdialog").getByRole("button", { name: "Delete" }).click();
  await expect.poll(() => films.count()).toBe(1);
  expect(watching.films).toHaveLength(1);

  device.things.away.add("192.168.1.41");
  await dialog.getByText("Standing still since").waitFor();
  expect(await dialog.getByText("Live", { exact: true }).count()).toBe(0);
});
