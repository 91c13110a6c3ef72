import { afterEach, expect, test, vi } from "vitest";
import {
  activateDeviceSession,
  bumpSessionGeneration,
  captureDeviceSessionScope,
  type DeviceSessionInvalidation,
  hasActiveDeviceSession,
  invalidateDeviceSession,
  registerDeviceSessionInvalidationHandler,
  updateDeviceSessionClient,
} from "./device-session.ts";

const home = { deviceSn: "MVT1", baseUrl: "http://10.0.0.2:9090" };
const office = { deviceSn: "MVT2", baseUrl: "http://10.0.0.3:9090" };
const offs: (() => void)[] = [];
const hear = (key: string, handler: (ended: DeviceSessionInvalidation) => void) =>
  offs.push(registerDeviceSessionInvalidationHandler(key, handler));

afterEach(() => {
  for (const off of offs.splice(0)) off();
  invalidateDeviceSession("account-reset");
  vi.restoreAllMocks();
});

test("work that began under an ended session or account can't write", () => {
  const written: string[] = [];
  const write = (what: string) => captureDeviceSessionScope()?.commit(() => written.push(what));
  expect(write("without a session")).toBeUndefined();

  activateDeviceSession(home, "ada");
  const beforeSwitch = captureDeviceSessionScope();
  const tunnel = { ...home, deviceSn: "mvt1", baseUrl: "http://127.0.0.1:50000" };
  expect([updateDeviceSessionClient(office), updateDeviceSessionClient(tunnel)]).toEqual([false, true]);
  expect([captureDeviceSessionScope(home), captureDeviceSessionScope(tunnel)?.client]).toEqual([undefined, tunnel]);
  expect(beforeSwitch?.commit(() => written.push("another way to the same device"))).toBe(true);

  activateDeviceSession(office, "ada");
  expect(beforeSwitch?.commit(() => written.push("for the wrong device"))).toBe(false);
  expect([beforeSwitch?.signal.aborted, beforeSwitch?.signal.reason]).toEqual([true, "device-switch"]);
  const beforeSignOut = captureDeviceSessionScope();
  bumpSessionGeneration();
  expect(beforeSignOut?.commit(() => written.push("for the wrong account"))).toBe(false);
  expect([beforeSignOut?.signal.aborted, write("after all")]).toEqual([false, true]);
  expect(written).toEqual(["another way to the same device", "after all"]);
});

test("an end is told once and to everyone; only the end of an account also without a session", () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  const heard: unknown[] = [];
  hear("first", () => {
    throw new Error("can't");
  });
  hear("second", (ended) => heard.push([ended, hasActiveDeviceSession()]));
  invalidateDeviceSession("disconnect");
  activateDeviceSession(home, "ada");
  invalidateDeviceSession("device-switch", "MVT2");
  invalidateDeviceSession("disconnect");
  invalidateDeviceSession("account-reset");
  const none = { ownerId: undefined, deviceSn: undefined, nextDeviceSn: undefined };
  expect(heard).toEqual([
    [{ reason: "device-switch", ownerId: "ada", deviceSn: "MVT1", nextDeviceSn: "MVT2" }, false],
    [{ ...none, reason: "account-reset" }, false],
  ]);
});

test("a key has one handler, and the room for keys is limited", () => {
  const heard: string[] = [];
  hear("drafts", () => heard.push("old"));
  hear("drafts", () => heard.push("new"));
  offs[0]?.();
  const fill = () => {
    for (let at = 0; ; at += 1) hear(`key ${at}`, () => {});
  };
  expect(fill).toThrow(RangeError);
  hear("drafts", () => heard.push("newest"));
  invalidateDeviceSession("account-reset");
  expect(heard).toEqual(["newest"]);
});
