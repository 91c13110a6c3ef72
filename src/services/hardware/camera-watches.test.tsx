import { expect, test } from "vitest";
import { clientForTest } from "#test/support/device-client.ts";
import { eachCut } from "#test/support/each-cut.ts";
import { createCronJobsClient } from "../local-server/domains/cron-jobs.ts";
import type { CameraMonitoringPolicy } from "../local-server/domains/camera-policies.ts";
import { createCameraWatch, listCameraWatches, removeCamera, switchCameraWatch } from "./camera-watches.ts";
import { switchCamera } from "./switches.ts";

/** As a user does who sees it fail. */
const twice = <T,>(work: () => Promise<T>): Promise<T> => work().catch(work);

test("whatever answer is lost, a watch has one task, and nothing looks on when its camera has gone", async () => {
  const wrong = await eachCut(async () => {
    const { client, device, world } = await clientForTest();
    const known = new Map<string, CameraMonitoringPolicy>();
    const place = {
      client,
      cameraId: "door",
      onPolicy: (policy: CameraMonitoringPolicy) => void known.set(policy.policy_id, policy),
    };
    const tasks = () => device.schedules.jobs.length;
    let whileWatched = 0;
    return {
      world,
      play: async () => {
        const wish = { agentId: "main", sessionId: "", subject: "person", retentionDays: 7, zone: undefined };
        const { policy_id: id } = await twice(() => createCameraWatch(place, wish));
        const on = { enabled: true, isAgreed: false, name: "Door" };
        await twice(() => switchCameraWatch(place, known.get(id)!, on));
        whileWatched = tasks();
        await twice(() => removeCamera(client, place.cameraId));
      },
      wrong: async (failure) => {
        const found = [failure, whileWatched, tasks(), (await client.listCameraPolicies(place.cameraId)).length];
        return found.join() === ",1,0,0" ? undefined : found.join();
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("whatever answer is lost, a camera that is switched off has nobody who looks on", async () => {
  const wrong = await eachCut(async () => {
    const { client, device, world } = await clientForTest();
    const cameraId = "front-door";
    let watch!: CameraMonitoringPolicy;
    const place = { client, cameraId, onPolicy: (policy: CameraMonitoringPolicy) => void (watch = policy) };
    const wish = { agentId: "main", sessionId: "", subject: "person", retentionDays: 7, zone: undefined };
    await createCameraWatch(place, wish);
    await switchCameraWatch(place, watch, { enabled: true, isAgreed: false, name: "Door" });
    return {
      world,
      play: () => twice(() => switchCamera(client, cameraId, false)),
      wrong: async (failure) => {
        const watches = await client.listCameraPolicies(cameraId);
        const looking = [...watches, ...device.schedules.jobs.filter(({ state }) => state !== "paused")];
        return failure || looking.some(({ enabled }) => enabled) ? `${String(failure)}, ${looking.length}` : undefined;
      },
    };
  });
  expect(wrong).toEqual([]);
});

test("a watch whose task was deleted can be switched off, and gets another one when it is switched on", async () => {
  const { client, device } = await clientForTest();
  let watch!: CameraMonitoringPolicy;
  const place = { client, cameraId: "door", onPolicy: (policy: CameraMonitoringPolicy) => void (watch = policy) };
  await createCameraWatch(place, {
    agentId: "main",
    sessionId: "",
    subject: "person",
    retentionDays: 7,
    zone: undefined,
  });
  const turn = (enabled: boolean) => switchCameraWatch(place, watch, { enabled, isAgreed: false, name: "Door" });
  await turn(true);
  const [first] = device.schedules.jobs;
  await createCronJobsClient(client, "main").remove(first!.id);
  await turn(false);
  expect([watch.enabled, device.schedules.jobs.length]).toEqual([false, 0]);
  await turn(true);
  expect(device.schedules.jobs.map(({ id, enabled }) => [id, enabled])).toEqual([[watch.schedule_ref, true]]);
});

test("a watch is off once its task is paused or gone, and a camera that is off neither watches nor records", async () => {
  const { client, device } = await clientForTest();
  const camera = "front-door";
  const known = new Map<string, CameraMonitoringPolicy>();
  const place = {
    client,
    cameraId: camera,
    onPolicy: (policy: CameraMonitoringPolicy) => void known.set(policy.policy_id, policy),
  };
  const wish = { agentId: "main", sessionId: "", retentionDays: 7, zone: undefined };
  const begin = async (subject: string) => {
    const { policy_id: id } = await createCameraWatch(place, { ...wish, subject });
    await switchCameraWatch(place, known.get(id)!, { enabled: true, isAgreed: false, name: subject });
  };
  for (const subject of ["person", "animal", "parcel"]) await begin(subject);
  const shown = async () => (await listCameraWatches(client, camera)).map(({ enabled }) => enabled);
  expect(await shown()).toEqual([true, true, true]);
  const [first, second] = device.schedules.jobs;
  await createCronJobsClient(client, "main").pause(first!.id);
  await createCronJobsClient(client, "main").remove(second!.id);
  expect(await shown()).toEqual([false, false, true]);

  await client.prepareHardwareCameraRecording(camera, { retentionDays: 7 });
  const [session = ""] = device.watching.recordings.keys();
  await client.confirmHardwareCameraRecording(camera, session);
  await switchCamera(client, camera, false);
  expect(device.watching.recordings.size).toBe(0);
  expect([...device.watching.policies.values()].filter(({ enabled }) => enabled)).toEqual([]);
  expect(device.schedules.jobs.filter(({ state }) => state !== "paused")).toEqual([]);
  await switchCamera(client, camera, true);
  expect(await shown()).toEqual([false, false, false]);
});
