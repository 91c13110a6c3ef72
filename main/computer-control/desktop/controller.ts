import { ParentProcesses } from "#platform/parent-processes.ts";
import type { Log } from "#platform/shell.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { CommandAnswer } from "#shared/pc-node.ts";
import { isRecord } from "#shared/readers.ts";
import { Refusal } from "../answers.ts";
import type { HostCommand } from "../commands.ts";
import { type Driver, DRIVER_TIMEOUT_MS, type DriverCalls } from "./driver.ts";
import {
  assertWithin,
  type Given,
  invalid,
  pointsAtPixels,
  requiredText,
  validateCoordinatePair,
  validateDeliveryAndModifiers,
  validateVerifyExpect,
} from "./parameters.ts";
import {
  type ElementSet,
  MAX_SNAPSHOT_ELEMENTS,
  type Payload,
  type PCUIWindow,
  sanitizedScreenshot,
  sanitizePCUIApplications,
  sanitizePCUIElements,
  sanitizePCUIWindows,
  snapshotTextOf,
  stateFingerprint,
} from "./payload.ts";
import { interrupted, type PCUITask, type PCUITaskControlPlane, targetFingerprint } from "./task-control.ts";
import type { UserInput } from "./user-input.ts";
import { CONFIRM_TEXT } from "./words.ts";

const SESSION_TTL_MS = 10 * 60_000;
const MAX_SESSIONS = 64;
const MAX_DEPTH = 25;

type WindowTarget = {
  kind: "window";
  partition: string;
  window: PCUIWindow;
  stateFingerprint: string;
  set: ElementSet;
  size?: { width: number; height: number };
  expiresAt: number;
};
type DesktopTarget = { kind: "desktop"; partition: string; size: { width: number; height: number }; expiresAt: number };

type Around = {
  calls: DriverCalls;
  driver: () => Driver | null;
  control: PCUITaskControlPlane;
  input: () => UserInput;
  /** Whether the user lets agents use this program; without one, the whole desktop. */
  confirmTask: (app: string | undefined, signal: AbortSignal) => Promise<boolean>;
  /** Whether the user wants this one step. */
  confirmAction: (app: string | undefined, command: HostCommand, what: string, signal: AbortSignal) => Promise<boolean>;
  log: Log;
};

type Does = { tool: string; parameters: Given };

/** What an agent does in other programs: looking, and steps that change something. */
export class PCUIHostController {
  readonly #around: Around;
  readonly #parents = new ParentProcesses();
  readonly #windows = new BoundedMap<string, WindowTarget>(MAX_SESSIONS);
  readonly #desktops = new BoundedMap<string, DesktopTarget>(MAX_SESSIONS);

  constructor(around: Around) {
    this.#around = around;
  }

  /** The windows of this application, and of all that it has begun, are closed to agents. */
  #isOurs = (pid: number): Promise<boolean> => this.#parents.isBelow(pid, process.pid);

  /** What was seen before the user's own hand isn't there any more. */
  invalidatePartitionSnapshots(partition: string): void {
    for (const map of [this.#windows, this.#desktops] as Map<string, { partition: string }>[])
      for (const [session, target] of map) if (target.partition === partition) map.delete(session);
  }

  async execute(partition: string, command: HostCommand): Promise<CommandAnswer> {
    const { control } = this.#around;
    await control.prune();
    const { action, params, session_id } = command;
    if (action === "ui.task-complete") {
      const task = control.activeTask(partition, session_id);
      if (!task) throw new Refusal("pc_ui_no_task", "there is no task");
      return { success: true, action, task: await control.completeTask(task) };
    }
    const task = await this.#taskFor(partition, command);
    // What the user does by their own hand is nobody's to look at, but an earlier step may need its end.
    const isOpen = control.receipt(String(params["operation_id"]))?.status === "outcome_unknown";
    const isHeld = task.state === "paused_by_user" || task.state === "disconnected";
    if (isHeld && !(action === "ui.verify" && isOpen)) throw interrupted();
    if (action === "ui.verify") return this.#verify(task, command);
    const looks: Record<string, () => Promise<Given>> = {
      "ui.list-apps": async () => ({ apps: sanitizePCUIApplications(await this.#run(command, "list_apps", {})) }),
      "ui.list-windows": async () => {
        const app = requiredText(params, "app", 256);
        return { app, windows: await this.#windowsOf(command, app, params["include_hidden"] === true) };
      },
      "ui.snapshot": () => this.#snapshot(partition, task, command, params, params["include_screenshot"] === true),
      "ui.desktop-snapshot": () => this.#desktopSnapshot(partition, task, command),
      "ui.zoom": () => this.#snapshot(partition, task, command, this.#windowOf(command), true),
      "ui.clipboard-read": async () => {
        const include_text = params["include_text"] === true;
        if (include_text && !(await this.#around.confirmAction(undefined, command, "", untilDeadline(command))))
          throw denied();
        const read = await this.#run(command, "clipboard_read", { session: session_id, include_text });
        const types = Array.isArray(read["types"]) ? (read["types"] as unknown[]).slice(0, 32).map(String) : [];
        const text = include_text && typeof read["text"] === "string" ? { text: read["text"].slice(0, 8192) } : {};
        return { types, ...text };
      },
    };
    const look = looks[action];
    if (look) return { success: true, action, ...(await look()) };
    return this.#change(partition, task, command);
  }

  /** The user agrees to a program for ten minutes, and is asked anew for another one. */
  async #taskFor(partition: string, command: HostCommand): Promise<PCUITask> {
    const { control, confirmTask, input } = this.#around;
    const { session_id } = command;
    const known = control.activeTask(partition, session_id);
    const app = this.#programOf(command, known);
    if (known && control.allows(known, app)) return known;
    if (known?.state === "paused_by_user") throw interrupted();
    const task = known ?? control.create(partition, session_id);
    const isAgreed = await confirmTask(app, untilDeadline(command));
    // It may have been ended while the user was asked.
    if (control.activeTask(partition, session_id) !== task) throw interrupted();
    if (!isAgreed) {
      await control.refuse(task);
      throw new Refusal("pc_ui_task_denied", "the user didn't agree");
    }
    await control.authorize(task, app);
    await input().begin(
      () => void control.takeover(partition).then(() => this.invalidatePartitionSnapshots(partition)),
    );
    return task;
  }

  /** What is acted on counts, not what the command calls it. Undefined for the whole desktop. */
  #programOf({ action, params, session_id }: HostCommand, task: PCUITask | undefined): string | undefined {
    if (["ui.list-apps", "ui.desktop-snapshot"].includes(action) || params["scope"] === "desktop") return undefined;
    const target = this.#windows.get(session_id)?.window.app;
    const names = ["ui.list-windows", "ui.snapshot", "ui.launch", "ui.verify"].includes(action);
    if (names && typeof params["app"] === "string") return params["app"];
    if (target === undefined && !["ui.verify", "ui.clipboard-read"].includes(action)) throw stale();
    return target ?? task?.currentApp;
  }

  async #snapshot(partition: string, task: PCUITask, command: HostCommand, wanted: Given, withPicture: boolean) {
    const app = requiredText(wanted, "app", 256);
    const listed = await this.#windowsOf(command, app, false);
    const { pid, window_id: id } = wanted;
    const window = listed.find(
      (one) => (id === undefined || one.window_id === id) && (pid === undefined || one.pid === pid),
    );
    if (!window) throw new Refusal("pc_ui_window_gone", "there is no such window");
    const state = await this.#windowState(command, window, withPicture);
    const set = sanitizePCUIElements(state);
    const picture = set.focusedSensitive ? undefined : sanitizedScreenshot(state);
    this.#windows.set(command.session_id, {
      kind: "window",
      partition,
      window,
      stateFingerprint: stateFingerprint(state),
      set,
      ...(picture && { size: { width: picture.screenshot_width, height: picture.screenshot_height } }),
      expiresAt: Date.now() + SESSION_TTL_MS,
    });
    const projection = await this.#around.control.recordObservation(task, { app: window.app, window: window.title });
    return { ...window, elements: set.elements, text: snapshotTextOf(state), ...picture, task: projection };
  }

  async #desktopSnapshot(partition: string, task: PCUITask, command: HostCommand): Promise<Given> {
    const picture = sanitizedScreenshot(await this.#run(command, "get_desktop_state", { session: command.session_id }));
    if (!picture)
      throw new Refusal("pc_ui_screenshot_unavailable", "The desktop screenshot could not be safely validated.");
    const size = { width: picture.screenshot_width, height: picture.screenshot_height };
    this.#desktops.set(command.session_id, {
      kind: "desktop",
      partition,
      size,
      expiresAt: Date.now() + SESSION_TTL_MS,
    });
    await this.#around.control.recordObservation(task, {});
    return { scope: "desktop", ...picture };
  }

  /** A step that changes something: everything that speaks against it comes first, and its end is looked at. */
  async #change(partition: string, task: PCUITask, command: HostCommand): Promise<CommandAnswer> {
    const { control, input, confirmAction } = this.#around;
    const { action, params, id } = command;
    const operationId = typeof params["operation_id"] === "string" ? params["operation_id"].slice(0, 128) : id;
    validateDeliveryAndModifiers(params);
    const target = params["scope"] === "desktop" ? this.#desktopOf(command) : this.#windowTargetOf(command);
    const does = this.#stepOf(command, target);
    const app = target.kind === "window" ? target.window.app : undefined;
    if (task.needsFreshObserve) throw stale();
    await control.admit(task, operationId, action, targetFingerprint(action, params, app));
    let hasBegun = false;
    try {
      const isAsked = await this.#isSensitive(command, target);
      if (isAsked) {
        control.confirming(task);
        if (!(await confirmAction(app, command, this.#nameOf(command, target), untilDeadline(command)))) throw denied();
      }
      if (target.kind === "window") {
        const set = await this.#assertFresh(command, target);
        // The keys may go elsewhere by now.
        if (!isAsked && isSensitiveAction(command, { ...target, set })) throw stale();
      }
      await this.#assertNotOurs(command, target);
      await input().look();
      await control.beginMutation(task, operationId);
      hasBegun = true;
      const closed_pids = await this.#ownPids(command);
      const given = { ...does.parameters, session: command.session_id, closed_pids };
      const payload = await input().during(() => this.#run(command, does.tool, given));
      // By the user's hand, or at their word.
      if (payload["status"] === "interrupted" || payload["status"] === "stopped") {
        await control.takeover(partition);
        this.invalidatePartitionSnapshots(partition);
        await control.failMutation(task, operationId, false, "interrupted");
        throw interrupted();
      }
      control.verifying(task);
      const ok = payload["isError"] !== true && payload["status"] !== "refused";
      if (!ok) {
        await control.failMutation(task, operationId, true, "refused");
        return { success: false, code: "pc_ui_action_refused", error: "the program didn't take it" };
      }
      if (target.kind === "window" && action !== "ui.kill-app")
        await this.#refresh(partition, task, command, target.window);
      const projection = await control.completeMutation(task, operationId, action);
      return { success: true, action, ok, operation_id: operationId, task: projection };
    } catch (error) {
      const receipt = control.receipt(operationId);
      if (!hasBegun) await control.rejectMutation(task, operationId, codeOf(error)).catch(() => {});
      else if (receipt?.status === "running")
        await control.failMutation(task, operationId, true, codeOf(error)).catch(() => {});
      throw error;
    }
  }

  /** What the driver is told to do, with every value in it checked. */
  #stepOf({ action, params }: HostCommand, target: WindowTarget | DesktopTarget): Does {
    const isDesktop = target.kind === "desktop";
    const hasPoint = validateCoordinatePair(params);
    if (pointsAtPixels(params)) {
      if (!target.size)
        throw new Refusal("pc_ui_invalid_params", "Take a fresh screenshot snapshot before a pixel action.");
      assertWithin(params, target.size.width, target.size.height);
    }
    const place: Given = {
      ...(isDesktop ? { scope: "desktop" } : { pid: target.window.pid, window_id: target.window.window_id }),
      ...(hasPoint && { x: params["x"], y: params["y"] }),
      ...this.#elementOf(params, target),
    };
    const from = (name: string, usual: unknown) => params[name] ?? usual;
    const step = (tool: string, more: Given = {}): Does => ({ tool, parameters: { ...place, ...more } });
    switch (action) {
      case "ui.click":
      case "ui.invoke":
        if (!hasPoint && place["element_token"] === undefined) throw invalid("x/y");
        return step("click", { button: from("button", "left"), count: from("count", 1) });
      case "ui.move-cursor":
        validateCoordinatePair(params, "x", "y", true);
        return step("move_cursor");
      case "ui.drag": {
        validateCoordinatePair(params, "from_x", "from_y", true);
        validateCoordinatePair(params, "to_x", "to_y", true);
        const { from_x, from_y, to_x, to_y } = params;
        const more = {
          button: from("button", "left"),
          duration_ms: from("duration_ms", 500),
          steps: from("steps", 20),
        };
        return step("drag", { from_x, from_y, to_x, to_y, ...more });
      }
      case "ui.type-text":
        return step("type_text", { text: requiredText(params, "text", 8192), delay_ms: from("delay_ms", 30) });
      case "ui.set-value":
        if (place["element_token"] === undefined) throw invalid("element");
        return step("set_value", { value: requiredText(params, "value", 8192, true) });
      case "ui.scroll": {
        const direction = requiredText(params, "direction", 16);
        return step("scroll", { direction, amount: from("amount", 3), by: from("by", "line") });
      }
      case "ui.keystroke": {
        const keys = requiredText(params, "key", 64).split("+").filter(Boolean);
        return keys.length > 1 ? step("hotkey", { keys }) : step("press_key", { key: keys[0] });
      }
      case "ui.focus":
        return step("bring_to_front");
      case "ui.kill-app":
        return step("kill_app");
      case "ui.clipboard-write":
        return step("clipboard_write", { text: requiredText(params, "text", 8192, true) });
      case "ui.invoke-menu":
        return step("invoke_menu", { path: params["path"] });
      case "ui.set-window-frame":
        return step("set_window_frame", { bounds: params["bounds"] });
      case "ui.launch":
        return step("launch_app", { name: requiredText(params, "app", 256) });
      default:
        throw new Refusal("unsupported_command", "unsupported command");
    }
  }

  #elementOf(params: Given, target: WindowTarget | DesktopTarget): Given {
    const element = params["element"];
    if (element === undefined) return {};
    const token = target.kind === "window" && typeof element === "number" ? target.set.tokens.get(element) : undefined;
    if (token === undefined || target.kind !== "window")
      throw new Refusal("pc_ui_unknown_element", "Desktop snapshot does not contain an actionable element handle.");
    // What is typed there is the user's alone.
    if (target.set.sensitive.has(element as number))
      throw new Refusal("pc_ui_secure_control", "this field is closed to agents");
    return { element_token: token };
  }

  #nameOf({ params }: HostCommand, target: WindowTarget | DesktopTarget): string {
    const found =
      target.kind === "window" && target.set.elements.find((element) => element["index"] === params["element"]);
    const { text, key, value } = params;
    const words = [found ? found["name"] : undefined, text ?? value ?? key];
    return words.filter((word) => typeof word === "string" && word).join("\n");
  }

  async #verify(task: PCUITask, command: HostCommand): Promise<CommandAnswer> {
    const { params, action } = command;
    const expected = validateVerifyExpect(params["expect"]);
    const target = this.#windows.get(command.session_id)?.window;
    const app = typeof params["app"] === "string" ? params["app"] : (target?.app ?? task.currentApp ?? "");
    const window = (await this.#windowsOf(command, app, false)).find(
      ({ window_id: id }) => !target || id === target.window_id,
    );
    const state = window && (await this.#windowState(command, window, false));
    const { elements } = sanitizePCUIElements(state ?? {});
    const results = expected.map(({ window: wanted, element }) => {
      const isWindow = !wanted || isAsExpected(wanted, window);
      const isElement = !element || elements.some((one) => isElementExpected(element, one));
      return isWindow && isElement;
    });
    const passed = results.every(Boolean);
    const operationId = params["operation_id"];
    if (typeof operationId === "string") await this.#around.control.settle(task, operationId, passed);
    return { success: true, action, passed, results };
  }

  /** After each step the window is looked at anew, or the next one would be done blindly. */
  async #refresh(partition: string, task: PCUITask, command: HostCommand, window: PCUIWindow): Promise<void> {
    const { app, pid, window_id } = window;
    const state = await this.#windowState(command, window, false).catch(() => undefined);
    const before = this.#windows.get(command.session_id);
    if (!state || !before) {
      task.needsFreshObserve = true;
      this.#windows.delete(command.session_id);
      this.#around.log("info", `[computer-control] a window of ${app} (${pid}, ${window_id}) has gone`);
      return;
    }
    const set = sanitizePCUIElements(state);
    this.#windows.set(command.session_id, { ...before, partition, set, stateFingerprint: stateFingerprint(state) });
  }

  async #assertFresh(command: HostCommand, target: WindowTarget): Promise<ElementSet> {
    const { app, pid, window_id: id } = target.window;
    const isThere = (await this.#windowsOf(command, app, false)).some((one) => one.pid === pid && one.window_id === id);
    if (!isThere) throw stale();
    const state = await this.#windowState(command, target.window, false);
    if (stateFingerprint(state) !== target.stateFingerprint) throw stale();
    return sanitizePCUIElements(state);
  }

  /** Nobody but the user presses anything in our own windows, by whatever way. */
  async #assertNotOurs(command: HostCommand, target: WindowTarget | DesktopTarget): Promise<void> {
    const ours = new Refusal("pc_ui_own_window", "this window is closed to agents");
    if (target.kind === "window") {
      if (await this.#isOurs(target.window.pid)) throw ours;
      return;
    }
    for (const window of await this.#touchedBy(command)) if (await this.#isOurs(window.pid)) throw ours;
  }

  /** On the whole desktop it depends on the window that is meant. */
  async #isSensitive(command: HostCommand, target: WindowTarget | DesktopTarget): Promise<boolean> {
    if (isSensitiveAction(command, target)) return true;
    if (target.kind === "window") return false;
    const { partition, expiresAt } = target;
    for (const window of await this.#touchedBy(command)) {
      if (await this.#isOurs(window.pid)) continue;
      const set = sanitizePCUIElements(await this.#windowState(command, window, false));
      const meant = { kind: "window" as const, partition, window, set, stateFingerprint: "", expiresAt };
      if (isSensitiveAction(command, meant)) return true;
    }
    return false;
  }

  /** The windows that a step on the whole desktop reaches: those at its points, or the one that has the keys. */
  async #touchedBy(command: HostCommand): Promise<PCUIWindow[]> {
    const { x, y, from_x, from_y, to_x, to_y } = command.params;
    const points = [
      [x, y],
      [from_x, from_y],
      [to_x, to_y],
    ].filter((point): point is [number, number] => typeof point[0] === "number" && typeof point[1] === "number");
    const all = await this.#allWindows(command);
    const hit = points.map(([left, top]) => all.find(({ bounds }) => bounds && holds(bounds, left, top)));
    const front = all.find(({ active }) => active);
    return [...hit, ...(points.length ? [] : [front])].filter((window) => window !== undefined);
  }

  async #ownPids(command: HostCommand): Promise<number[]> {
    const pids = [...new Set((await this.#allWindows(command)).map(({ pid }) => pid))];
    const areOurs = await Promise.all(pids.map((pid) => this.#isOurs(pid)));
    return pids.filter((_, at) => areOurs[at]);
  }

  async #windowsOf(command: HostCommand, app: string, withHidden: boolean): Promise<PCUIWindow[]> {
    const payload = await this.#run(command, "list_windows", { on_screen_only: !withHidden });
    const listed = sanitizePCUIWindows(payload, app, withHidden);
    const areOurs = await Promise.all(listed.map(({ pid }) => this.#isOurs(pid)));
    return listed.filter((_, at) => !areOurs[at]);
  }

  async #allWindows(command: HostCommand): Promise<PCUIWindow[]> {
    const payload = await this.#run(command, "list_windows", { on_screen_only: true });
    return sanitizePCUIWindows(payload, undefined).toSorted((a, b) => b.z_index - a.z_index);
  }

  async #windowState(
    command: HostCommand,
    { pid, window_id }: PCUIWindow,
    include_screenshot: boolean,
  ): Promise<Payload> {
    const asked = { pid, window_id, session: command.session_id, include_screenshot };
    const limits = { max_elements: MAX_SNAPSHOT_ELEMENTS, max_depth: MAX_DEPTH };
    const state = await this.#run(command, "get_window_state", { ...asked, ...limits });
    if (state["isError"] === true) throw stale();
    return state;
  }

  async #run({ deadline_ms }: HostCommand, tool: string, parameters: Given): Promise<Payload> {
    const { calls, driver } = this.#around;
    const found = driver();
    if (!found) throw new Refusal("pc_ui_driver_missing", "no driver is installed");
    const left = Math.min(DRIVER_TIMEOUT_MS, deadline_ms - Date.now());
    if (left <= 0) throw new Refusal("pc_command_expired", "the command's time is over");
    // Typing takes as long as it takes, up to the command's own end.
    return calls.run(found, tool, parameters, tool === "type_text" ? deadline_ms - Date.now() : left);
  }

  #windowOf(command: HostCommand): Given {
    const { app, pid, window_id } = this.#windowTargetOf(command).window;
    return { app, pid, window_id };
  }

  #windowTargetOf({ session_id }: HostCommand): WindowTarget {
    const target = this.#windows.get(session_id);
    if (!target || target.expiresAt <= Date.now()) throw stale();
    return target;
  }

  #desktopOf({ session_id }: HostCommand): DesktopTarget {
    const target = this.#desktops.get(session_id);
    if (!target || target.expiresAt <= Date.now()) throw stale();
    return target;
  }
}

const stale = () => new Refusal("pc_ui_snapshot_stale", "the window isn't as it was when it was looked at");
const denied = () => new Refusal("pc_ui_action_denied", "the user didn't agree");
const codeOf = (error: unknown) => (error instanceof Refusal ? error.code : "failed");
const untilDeadline = ({ deadline_ms }: HostCommand) =>
  AbortSignal.timeout(Math.max(1, Math.min(60_000, deadline_ms - Date.now())));
const holds = (bounds: NonNullable<PCUIWindow["bounds"]>, x: number, y: number) =>
  x >= bounds.x && y >= bounds.y && x <= bounds.x + bounds.width && y <= bounds.y + bounds.height;

/** These press something where they point. */
const PRESSES = ["ui.click", "ui.invoke", "ui.drag", "ui.type-text", "ui.set-value"];

const isButton = ({ role }: Payload) => /^(ax)?((push|toggle) )?button$/i.test(String(role));
/** Nobody knows what such a button does. */
const isNameless = (element: Payload) => isButton(element) && !String(element["name"]).trim();

/** What may send, pay, delete or change something outside of the window. Whatever may press something counts as a press. */
export function isSensitiveAction({ action, params }: HostCommand, target: WindowTarget | DesktopTarget): boolean {
  if (["ui.kill-app", "ui.clipboard-write", "ui.launch"].includes(action)) return true;
  const { element, key, text, value, path } = params;
  const keys = action === "ui.keystroke" ? String(key) : "";
  const written = { "ui.type-text": text, "ui.set-value": value }[action];
  if (target.kind === "window") {
    const { confirmation, elements, focus } = target.set;
    if (CONFIRM_TEXT.test(target.window.app)) return true;
    if (typeof element === "number" && confirmation.has(element)) return true;
    if (elements.some((one) => one["index"] === element && isNameless(one))) return true;
    // A program that names nothing, or none of its buttons, may have such a one anywhere.
    const buttons = elements.filter(isButton);
    const isBlind = elements.length === 0 || (buttons.length > 0 && buttons.every(isNameless));
    const mayConfirm = confirmation.size > 0 || isBlind;
    // Nobody knows what lies at a point.
    if (mayConfirm && PRESSES.includes(action) && pointsAtPixels(params)) return true;
    // A blank presses the button that has the keys, and a letter with "Alt" one that has not.
    const typed = action === "ui.type-text" && element === undefined ? String(text) : "";
    if (mayConfirm && focus !== "field" && (/\s|space/i.test(keys) || /\s/.test(typed))) return true;
    if (mayConfirm && /\b(alt|option)\+/i.test(keys)) return true;
    // A tab leaves the field, and what follows it may press the button beside.
    if (mayConfirm && typeof written === "string" && written.includes("\t")) return true;
  }
  if (action === "ui.invoke-menu" && CONFIRM_TEXT.test(JSON.stringify(path ?? ""))) return true;
  if (/return|enter|[\r\n]/i.test(keys)) return true;
  return typeof written === "string" && /[\r\n]/.test(written);
}

function isAsExpected(wanted: Given, window: PCUIWindow | undefined): boolean {
  if ((wanted["exists"] ?? true) !== (window !== undefined)) return false;
  const bounds = wanted["bounds"];
  if (!isRecord(bounds) || !window) return true;
  const slack = typeof bounds["tolerance_px"] === "number" ? bounds["tolerance_px"] : 0;
  return (["x", "y", "width", "height"] as const).every(
    (name) => Math.abs((window.bounds?.[name] ?? NaN) - (bounds[name] as number)) <= slack,
  );
}

function isElementExpected({ selector, enabled, value_equals: value }: Given & { selector: Given }, element: Payload) {
  const { role, label_contains: label } = selector;
  const has = (name: string, wanted: unknown) =>
    typeof wanted !== "string" || String(element[name]).toLowerCase().includes(wanted.toLowerCase());
  if (!has("role", role) || !has("name", label)) return false;
  if (typeof enabled === "boolean" && element["enabled"] !== enabled) return false;
  return typeof value !== "string" || element["value"] === value;
}
