import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { fillDisk } from "#test/support/fill-disk.ts";
import { hostForTest } from "#test/support/host.ts";
import { temporaryFolder } from "#test/support/temporary-folder.ts";
import type { Refusal } from "../answers.ts";
import { partitionOf } from "../partition.ts";
import { isSensitiveAction } from "./sensitive.ts";
import {
  assertWithin,
  validateCoordinatePair,
  validateDeliveryAndModifiers,
  validateVerifyExpect,
} from "./parameters.ts";
import {
  findJSONObject,
  parsePCUIDriverPermission,
  redactSnapshotText,
  sanitizedScreenshot,
  sanitizePCUIElements,
  sanitizePCUIWindows,
  stateFingerprint,
} from "./payload.ts";
import { PCUITaskControlPlane } from "./task-control.ts";
import { PolledInput, WatchedInput } from "./user-input.ts";

const codeOf = async (work: () => unknown) => {
  try {
    await work();
    return "done";
  } catch (error) {
    return (error as Refusal).message;
  }
};

test.each([
  ['log line\n{"a":1}\nlast words', { a: 1 }],
  ['{\n  "a": 1\n}', { a: 1 }],
  ["[1]", undefined],
])("the driver's answer is found in %j", async (output, expected) => {
  const read = () => findJSONObject(output);
  if (expected) expect(read()).toEqual(expected);
  else expect(read).toThrow("PC UI driver returned invalid JSON");
});

test.each([
  [{ accessibility: "granted", screen_recording: "denied" }, "denied"],
  [{ accessibility: true }, "granted"],
  [{ accessibility: true, screen_recording: "unknown" }, "unknown"],
  [{ structuredContent: { permissions: { status: "Authorized" } } }, "granted"],
])("the system's word %j means %s", (payload, expected) => {
  expect(parsePCUIDriverPermission(payload)).toBe(expected);
});

test("fields for secrets are seen in no language, and change what counts as unchanged", () => {
  const fields = [
    "Password",
    "Passwort",
    "Contraseña",
    "Mot de passe",
    "Codice di sicurezza",
    "密码",
    "密碼",
    "パスワード",
    "비밀번호",
    "Code confidentiel",
    "SMS-TAN",
    "보안코드",
  ];
  const named = fields.map((name, at) => ({ index: at + 1, role: "entry", name, value: "hunter2", focused: at === 0 }));
  const payload = { elements: [...named, { index: 99, role: "entry", name: "¿Tan lejos?", value: "Velen" }] };
  const { elements, sensitive, focusedSensitive } = sanitizePCUIElements(payload);
  expect([sensitive.size, focusedSensitive, elements.at(-1)]).toEqual([
    12,
    true,
    { index: 99, role: "entry", name: "¿Tan lejos?", value: "Velen" },
  ]);
  expect(JSON.stringify(elements)).not.toContain("hunter2");
  expect(redactSnapshotText(fields.map((name) => `${name}: hunter2`).join("\n"))).not.toContain("hunter2");
  const focused = (at: number) =>
    stateFingerprint({ elements: named.map((one) => ({ ...one, focused: one.index === at })) });
  expect(focused(1)).toBe(focused(2));
  expect(focused(1)).not.toBe(focused(50));
});

test.each([
  ["English", "Place order, Proceed to payment, Log out", "Search, Next, Save, Address Book"],
  [
    "German",
    "Jetzt zahlen, Abschicken, Kosten\u00adpflichtig buchen, Freigeben",
    "Suchen, Weiter, Firma, Regler, Wörter zählen",
  ],
  ["French", "Valider le paiement, Passer la commande, Régler 45 €, De\u0301sinstaller", "Rechercher, Suivant, Fermer"],
  ["Spanish", "Realizar el pago, Tramitar pedido, Vaciar la papelera", "Buscar, Siguiente, Guardar"],
  ["Italian", "Invia, Procedi all’acquisto, Vai alla cassa, Rimuovi", "Cerca, Avanti, Posta, Salva"],
  ["Japanese", "送金する, 決済する, 申し込む, 予約する", "検索, 次へ, 保存"],
  ["Korean", "송금하기, 신청하기, 다시시작, 등록", "검색, 다음, 저장, 내보내기"],
  ["Chinese", "汇款, 结账, 送出, 傳送", "搜索, 清除, 下一步, 儲存, 確定"],
])("%s buttons that send, pay or delete are asked about, and others aren't", (_, asked, others) => {
  const names = [...asked.split(", "), ...others.split(", ")];
  const elements = names.map((name, at) => ({ index: at + 1, role: "button", name }));
  const { confirmation } = sanitizePCUIElements({ elements });
  expect(names.filter((_name, at) => confirmation.has(at + 1))).toEqual(asked.split(", "));
});

const [send, subject] = [["button Send"], ["entry Subject"]];
const [inField, onButton] = [
  ["entry Subject*", "button Send"],
  ["entry Subject", "button Send*"],
];
/** What our own driver finds at the place, or with the keys. */
const found = {
  none: undefined,
  next: { role: "push button", name: "Next", editable: false, about: "" },
  pay: { role: "link", name: "Pay 500", editable: false, about: "" },
  text: { role: "text", name: "Here is how you send a letter to somebody abroad.", editable: false, about: "" },
  field: { role: "entry", name: "Send a message", editable: true, about: "" },
  page: { role: "text", name: "Inbox", editable: false, about: "" },
  menu: { role: "menu", name: "", editable: false, about: "" },
  yes: { role: "push button", name: "Yes", editable: false, about: "Pay 500 € to Acme?" },
  cookies: { role: "push button", name: "OK", editable: false, about: "We delete cookies after a year. Is that fine?" },
} as const;
const wide = Array.from({ length: 600 }, () => "link Story");
test.each([
  [send, "ui.click", { element: 1 }, "none", true],
  [send, "ui.click", { x: 4, y: 4 }, "none", true],
  [subject, "ui.click", { x: 4, y: 4 }, "none", false],
  [wide, "ui.click", { x: 4, y: 4 }, "none", true],
  [[], "ui.click", { x: 4, y: 4 }, "none", true],
  [send, "ui.click", { x: 4, y: 4 }, "next", false],
  [subject, "ui.click", { x: 4, y: 4 }, "pay", true],
  [subject, "ui.click", { element: 1 }, "pay", true],
  [subject, "ui.drag", { from_x: 4, from_y: 4, to_x: 5, to_y: 5 }, "pay", true],
  [send, "ui.drag", { from_x: 4, from_y: 4, to_x: 90, to_y: 5 }, "text", false],
  [subject, "ui.click", { x: 4, y: 4 }, "yes", true],
  [subject, "ui.click", { x: 4, y: 4 }, "cookies", false],
  [send, "ui.keystroke", { key: "Space" }, "none", true],
  [send, "ui.keystroke", { key: "Space" }, "next", false],
  [send, "ui.keystroke", { key: "Space" }, "pay", true],
  [send, "ui.keystroke", { key: "tab" }, "none", false],
  [inField, "ui.keystroke", { key: "alt+s" }, "none", true],
  [send, "ui.scroll", { x: 4, y: 4 }, "none", false],
  [subject, "ui.invoke-menu", { path: ["File", "Delete"] }, "none", true],
  [subject, "ui.set-value", { element: 1, value: "Hello\n" }, "none", true],
  [inField, "ui.type-text", { text: "Dear Mia" }, "none", false],
  [inField, "ui.type-text", { text: "Dear Mia", x: 4, y: 4 }, "none", true],
  [inField, "ui.type-text", { text: "Dear Mia", x: 4, y: 4 }, "field", false],
  [onButton, "ui.type-text", { text: " " }, "none", true],
  [send, "ui.type-text", { text: "Dear" }, "none", true],
  [[], "ui.type-text", { text: " " }, "none", true],
  [inField, "ui.type-text", { text: "Dear Mia\t " }, "none", true],
  [inField, "ui.keystroke", { key: "\n" }, "none", true],
  // Within an editor's own terminal.
  [inField, "ui.keystroke", { key: "j", modifiers: ["ctrl"] }, "none", true],
  [inField, "ui.keystroke", { key: "cmd+shift+M" }, "none", true],
  [inField, "ui.keystroke", { key: "ctrl+v" }, "none", false],
  // Letters that programs take for orders, and those that delete.
  [send, "ui.keystroke", { key: "#" }, "page", true],
  [send, "ui.keystroke", { key: "#" }, "field", false],
  [inField, "ui.keystroke", { key: "cmd+shift+d" }, "field", true],
  [send, "ui.keystroke", { key: "F10" }, "page", true],
  [subject, "ui.keystroke", { key: "d" }, "menu", true],
  [subject, "ui.type-text", { text: "d" }, "menu", true],
  [subject, "ui.keystroke", { key: "Delete" }, "page", true],
  [subject, "ui.keystroke", { key: "Delete+" }, "page", true],
  [subject, "ui.keystroke", { key: "shift+a+Delete" }, "page", true],
  [subject, "ui.keystroke", { key: "ctrl+m+" }, "field", true],
  [send, "ui.keystroke", { key: "Backspace" }, "field", false],
  [send, "ui.keystroke", { key: "c", modifiers: ["ctrl"] }, "page", false],
  [send, "ui.keystroke", { key: "shift+Down" }, "page", false],
  [["button "], "ui.click", { element: 1 }, "none", true],
  [["button ", "entry Subject"], "ui.click", { x: 4, y: 4 }, "none", true],
] as const)("in a window with %j, %s of %j on %s is asked about: %s", (things, action, params, thing, expected) => {
  const elements = things.map((one, at) => {
    const [, role, name, focus] = /^(\w+) (\w*)(\*?)$/.exec(one)!;
    return { index: at + 1, role, name, focused: focus === "*" };
  });
  const set = sanitizePCUIElements({ elements });
  const window = { app: "Letters", title: "", pid: 2, window_id: 1, active: true, z_index: 1 };
  const isPointed = "x" in params || "element" in params || "from_x" in params;
  const hit = found[thing] ?? (isPointed ? undefined : set.focused);
  const command = { id: "1", action, session_id: "s", deadline_ms: 0, params };
  expect(isSensitiveAction(command, [{ window, set, ...(hit && { thing: hit }) }])).toBe(expected);
});

test("an answer is a matter of the question before it", () => {
  const buttons = ["Yes", "OK"].map((name, at) => ({ index: at + 1, role: "button", name }));
  const asked = (tree: string) => [...sanitizePCUIElements({ elements: buttons, tree_markdown: tree }).confirmation];
  expect(asked("Pay 500 € to Acme?\nYes\nNo\nWe use cookies to send you news.\nOK")).toEqual([1]);
});

test("only what can be named is told of windows, and a picture comes whole or not at all", () => {
  const window = { app_name: "Notes", title: "a", pid: 1, window_id: 1, z_index: 1 };
  const windows = [
    window,
    window,
    // Some programs begin their name with a sign that nobody sees.
    { ...window, app_name: "\u200eNotes", window_id: 2, z_index: 5, bounds: { x: 0, y: 0, width: 0, height: 4 } },
    { ...window, window_id: 3, off_screen: true },
    { ...window, window_id: 4, app_name: "Notes 2" },
    { ...window, window_id: -1 },
  ];
  expect(sanitizePCUIWindows({ data: { windows } }, "notes").map(({ window_id: id, bounds }) => [id, bounds])).toEqual([
    [2, undefined],
    [1, undefined],
  ]);
  const picture = { screenshot_jpeg_b64: "AAAA", screenshot_width: 16_384, screenshot_height: 1 };
  expect(sanitizedScreenshot(picture)?.screenshot_mime_type).toBe("image/jpeg");
  expect(sanitizedScreenshot({ ...picture, screenshot_width: 16_385 })).toBeUndefined();
  expect(sanitizedScreenshot({ ...picture, screenshot_jpeg_b64: "A<" })).toBeUndefined();
});

test.each([
  ["half a place", () => validateCoordinatePair({ x: 1 }), "invalid x/y"],
  ["no place", () => validateCoordinatePair({}, "from_x", "from_y", true), "invalid from_x/from_y"],
  ["the edge", () => assertWithin({ x: 800, y: 600 }, 800, 600), "done"],
  ["beyond it", () => assertWithin({ to_y: 601 }, 800, 600), "invalid to_y"],
  ["capitals", () => validateDeliveryAndModifiers({ modifiers: ["CMD", "Shift"] }), "done"],
  ["another key", () => validateDeliveryAndModifiers({ modifiers: ["hyper"] }), "invalid modifiers"],
  ["nothing expected", () => validateVerifyExpect([]), "invalid verify expectation"],
  ["no selector", () => validateVerifyExpect([{ element: {} }]), "invalid verify selector"],
  ["absence", () => validateVerifyExpect([{ element: { selector: {}, exists: false } }]), "invalid verify exists"],
  [
    "a wide slack",
    () => validateVerifyExpect([{ window: { bounds: { x: 0, y: 0, width: 1, height: 1, tolerance_px: 101 } } }]),
    "invalid verify bounds",
  ],
])("an agent's wish with %s", async (_, check, expected) => {
  expect(await codeOf(check)).toBe(expected);
});

const PARTITION = `morvane-browser-${"a".repeat(32)}`;

test("a yes is for one program and ten minutes, whatever is agreed to later", async () => {
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const plane = new PCUITaskControlPlane(temporaryFolder(), () => {});
  const task = plane.create(PARTITION, "s");
  const allowed = () => ["Notes", "notes", "Mail", "desktop", undefined].filter((app) => plane.allows(task, app));
  await plane.authorize(task, "Notes");
  expect(allowed()).toEqual(["Notes", "notes"]);
  vi.advanceTimersByTime(9 * 60_000);
  // A program may call itself whatever it likes.
  await plane.authorize(task, "desktop");
  expect(allowed()).toEqual(["Notes", "notes", "desktop"]);
  vi.advanceTimersByTime(60_000);
  expect(allowed()).toEqual(["desktop"]);
  // Somebody sets the computer's clock back.
  vi.setSystemTime(Date.now() - 3_600_000);
  expect(allowed()).toEqual([]);
  plane.create(PARTITION, "other");
  await plane.userAction(PARTITION, "cancel");
  expect(plane.activeTask(PARTITION)).toBeUndefined();
});

test("a step is done once, nobody but the user ends a pause, and a restart knows what it doesn't know", async () => {
  const folder = temporaryFolder();
  const begin = async () => {
    const plane = new PCUITaskControlPlane(folder, () => {});
    await plane.initialize();
    return plane;
  };
  const plane = await begin();
  // An answer that never came ends with the way to the device.
  plane.create(PARTITION, "s");
  await plane.connectionChanged(PARTITION, false);
  await plane.connectionChanged(PARTITION, true);
  expect(plane.activeTask(PARTITION)).toBeUndefined();

  const task = plane.create(PARTITION, "s");
  await plane.authorize(task, "notes");
  await plane.recordObservation(task, { app: "Notes" });
  await plane.admit(task, "1", "ui.click", "f");
  expect(await codeOf(() => plane.admit(task, "1", "ui.click", "f"))).toContain("nobody knows yet");
  await plane.takeover(PARTITION);
  expect(await codeOf(() => plane.beginMutation(task, "1"))).toBe("the user has taken over");
  expect(await codeOf(() => plane.recordObservation(task, {}))).toBe("the user has taken over");
  const breakLine = () => plane.connectionChanged(PARTITION, false);
  const mendLine = () => plane.connectionChanged(PARTITION, true);
  await breakLine();
  await mendLine();
  expect(task.state).toBe("paused_by_user");
  await plane.userAction(PARTITION, "resume");
  await breakLine();
  await plane.userAction(PARTITION, "pause");
  await mendLine();
  expect(task.state).toBe("paused_by_user");
  await plane.userAction(PARTITION, "resume");
  await plane.beginMutation(task, "1");

  // The host is gone in the middle of it, and the disk is full when it comes back.
  const makeRoom = fillDisk();
  const next = await begin();
  makeRoom();
  const after = next.activeTask(PARTITION)!;
  expect([after.state, next.receipt("1")?.status]).toEqual(["recovering", "outcome_unknown"]);
  expect(await codeOf(() => next.userAction(PARTITION, "resume"))).toContain("nobody knows yet");
  expect(await codeOf(() => next.completeTask(after))).toContain("nobody knows yet");
  await next.settle(after, "1", true);
  expect((await next.completeTask(after)).state).toBe("completed");
  expect((await begin()).receipt("1")?.status).toBe("completed");

  // A damaged file is replaced by its copy, and two damaged ones by nothing.
  const path = join(folder, "pc-ui-task-control.json");
  writeFileSync(path, "{");
  expect((await begin()).receipt("1")).toBeTruthy();
  for (const file of [path, `${path}.bak`]) writeFileSync(file, "{");
  const blind = await begin();
  await blind.authorize(blind.create(PARTITION, "s"), "notes");
  expect(readFileSync(path, "utf8")).toBe("{");
});

test("where the system only tells the last touch, the hand that answers isn't one that takes over", async () => {
  let [last, taken] = [0, 0];
  const input = new PolledInput(async () => [last, last]);
  await input.begin(() => taken++);
  const answered = input.answering();
  last = Date.now();
  const isAnswered = answered();
  // It leaves the mouse a little later.
  last = Date.now() + 50;
  await isAnswered;
  await input.look();
  expect(taken).toBe(0);
  last = Date.now() + 50;
  await input.look();
  expect(taken).toBe(1);
  // In the midst of a step nobody can tell whose touch it was, and it may be the user's.
  await input.during(async () => {
    last = Date.now() + 1000;
    await input.look();
    return {};
  });
  expect(taken).toBe(2);
  input.end();
});

test("agents to whom other programs were closed on a full disk find them closed after a restart, too", async () => {
  const folder = temporaryFolder();
  const file = join(folder, "pc-ui-host-owners.json");
  const partition = partitionOf("robin");
  writeFileSync(file, JSON.stringify({ version: 1, enabled_owners: [partition] }));
  const page = await hostForTest({ folder }).open();
  page.accountSession?.is?.({ state: "active", ownerId: "robin", sessionEpoch: 1 });
  const makeRoom = fillDisk();
  await page.pcUIHost?.revoke?.({ partition });
  makeRoom();
  expect(existsSync(file) ? readFileSync(file, "utf8") : "").not.toContain(partition);
});

test("a driver that doesn't say what it can is asked for what it could before, or else for what all of them can", async () => {
  const folder = temporaryFolder();
  const partition = partitionOf("robin");
  writeFileSync(join(folder, "pc-ui-host-owners.json"), JSON.stringify({ version: 1, enabled_owners: [partition] }));
  const driver = join(folder, "driver");
  const driverDoes = (what: string) => writeFileSync(driver, `#!/bin/sh\n${what}\n`, { mode: 0o755 });
  driverDoes("exit 1");
  const page = await hostForTest({ folder, platform: "win32", settings: { MORVANE_CUA_DRIVER_PATH: driver } }).open();
  page.accountSession?.is?.({ state: "active", ownerId: "robin", sessionEpoch: 1 });
  // Nobody would hear the user's own hand here, so agents only look.
  const capabilities = async () => (await page.pcUIHost?.status?.({ partition }))?.capabilities;
  const looks = ["list-apps", "list-windows", "snapshot", "verify", "task-complete"];
  expect(await capabilities()).toEqual(looks.map((name) => `pc.ui.${name}`));
  driverDoes("echo 'list_apps: all programs'");
  expect(await capabilities()).toEqual(["pc.ui.list-apps", "pc.ui.task-complete"]);
  driverDoes("exit 1");
  const muchLater = vi.spyOn(performance, "now").mockReturnValue(performance.now() + 3_600_000);
  onTestFinished(() => muchLater.mockRestore());
  expect(await capabilities()).toEqual(["pc.ui.list-apps", "pc.ui.task-complete"]);
});

test("a touch among the driver's own keys is the user's, although its time doesn't tell", async () => {
  const file = join(temporaryFolder(), "driver.mjs");
  const answers = `for await (const line of createInterface({ input: process.stdin })) console.log(\`{"look":\${line}}\`);`;
  writeFileSync(file, `import { createInterface } from "node:readline"; console.log('{"ready":true}'); ${answers}`);
  const input = new WatchedInput({ file: process.execPath, before: [file] });
  onTestFinished(() => input.end());
  const touched = vi.fn();
  await input.begin(touched);
  await input.during(async () => ({ input_times: [1, 9], is_touched: false }));
  expect(touched).not.toHaveBeenCalled();
  await input.during(async () => ({ input_times: [1, 9], is_touched: true }));
  expect(touched).toHaveBeenCalledOnce();
});
