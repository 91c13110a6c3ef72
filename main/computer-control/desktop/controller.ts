import { setTimeout as pause } from "node:timers/promises";
import { ParentProcesses } from "#platform/parent-processes.ts";
import type { Log } from "#platform/shell.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { CommandAnswer } from "#shared/pc-node.ts";
import { InTurn } from "#shared/in-turn.ts";
import { isRecord } from "#shared/readers.ts";
import { Refusal } from "../answers.ts";
import type { HostCommand } from "../commands.ts";
import { ThumbnailProcess } from "../files/thumbnail-process.ts";
import { type Driver, DRIVER_TIMEOUT_MS, type DriverCalls, isOwnDriver } from "./driver.ts";
import { HitFinder, stale, whyNotTaken } from "./hits.ts";
import {
  assertWithin,
  type Given,
  modifiersOf,
  partOf,
  pointsAtPixels,
  requiredText,
  validateDeliveryAndModifiers,
  validateVerifyExpect,
} from "./parameters.ts";
import {
  clipboardOf,
  type ElementSet,
  type Launched,
  launchOf,
  MAX_SNAPSHOT_ELEMENTS,
  type Payload,
  type PCUIWindow,
  sanitizedScreenshot,
  sanitizePCUIApplications,
  sanitizePCUIElements,
  sanitizePCUIWindows,
  screenshotOrigin,
  snapshotTextOf,
  stateFingerprint,
} from "./payload.ts";
import { isSensitiveAction, type JudgedHit } from "./sensitive.ts";
import { type DesktopTarget, type Does, stepOf, type Target, type WindowTarget } from "./steps.ts";
import { CLIPBOARD, interrupted, type PCUITask, type PCUITaskControlPlane, targetFingerprint } from "./task-control.ts";
import type { UserInput } from "./user-input.ts";
import { isAnswer } from "./words.ts";

const SESSION_TTL_MS = 10 * 60_000;
const MAX_SESSIONS = 64;
const MAX_DEPTH = 25;
/** A program that was opened is looked at this often until it has a window. */
const LOOK_MS = 250;
/** What is left for the look at that window. */
const LAST_LOOK_MS = 2000;
/** An enlarged part is as wide or high as this, and never more than so many times larger. */
const [ZOOM_EDGE, MOST_ZOOM] = [1280, 4];
const ZOOM_WITHIN_MS = 5000;
const END_SESSION_MS = 5000;
const CLIPBOARD_STEPS = ["ui.clipboard-read", "ui.clipboard-write"];

type Around = {
  calls: Pick<DriverCalls, "run">;
  driver: () => Driver | null;
  control: PCUITaskControlPlane;
  input: () => UserInput;
  /** Whether the user lets agents use this program; without one, the whole desktop. */
  confirmTask: (app: string | undefined, signal: AbortSignal) => Promise<boolean>;
  /** Whether the user wants this one step. */
  confirmAction: (app: string | undefined, command: HostCommand, what: string, signal: AbortSignal) => Promise<boolean>;
  /** Ends with the next stop: by the user's word, or with the session. */
  untilStopped: () => AbortSignal;
  log: Log;
};

/** What an agent does in other programs: looking, and steps that change something. */
export class PCUIHostController {
  readonly #around: Around;
  readonly #parents = new ParentProcesses();
  readonly #windows = new BoundedMap<string, WindowTarget>(MAX_SESSIONS);
  readonly #desktops = new BoundedMap<string, DesktopTarget>(MAX_SESSIONS);
  readonly #pictures = new ThumbnailProcess();
  /** For whom the driver may keep something, and until when it may. */
  readonly #sessions = new Map<string, number>();
  /** Steps about which the user was asked when nothing else was open to the agent yet. They aren't asked again. */
  readonly #agreed = new WeakSet<HostCommand>();
  readonly #clipboard = new InTurn();
  /** All agents have the same mouse and keyboard. */
  readonly #hand = new InTurn();

  readonly #finder = new HitFinder({
    isOwn: () => this.#hasOwnDriver,
    run: (command, tool, parameters) => this.#run(command, tool, parameters),
    allWindows: (command) => this.#allWindows(command),
    windowState: (command, window) => this.#windowState(command, window, false),
    assertNotOurs: async ({ pid }) => {
      if (await this.#isOurs(pid)) throw new Refusal("pc_ui_own_window", "this window is closed to agents");
    },
  });

  constructor(around: Around) {
    this.#around = around;
  }

  get #hasOwnDriver(): boolean {
    const driver = this.#around.driver();
    return driver !== null && isOwnDriver(driver);
  }

  /** The windows of this application, and of all that it has begun, are closed to agents. */
  #isOurs = (pid: number): Promise<boolean> => this.#parents.isBelow(pid, process.pid);

  /** What was seen before the user's own hand isn't there any more. */
  invalidatePartitionSnapshots(partition: string): void {
    for (const map of [this.#windows, this.#desktops] as Map<string, { partition: string }>[])
      for (const [session, target] of map) if (target.partition === partition) map.delete(session);
  }

  /** Drivers keep something for each session that they have worked for, until they hear of its end. */
  endSessions(isOver: (until: number) => boolean = () => true): void {
    for (const [session, until] of this.#sessions) if (isOver(until)) this.#endSession(session);
  }

  endOldSessions = (now = Date.now()): void => this.endSessions((until) => until <= now);

  #endSession(session: string): void {
    this.#sessions.delete(session);
    this.#windows.delete(session);
    this.#desktops.delete(session);
    const driver = this.#around.driver();
    if (!driver || isOwnDriver(driver)) return;
    this.#around.calls.run(driver, "end_session", { session }, END_SESSION_MS).catch((error: unknown) => {
      this.#around.log("info", "[computer-control] the driver didn't hear of a session's end", error);
    });
  }

  #keepSession(session: string): void {
    const [first] = this.#sessions.keys();
    if (!this.#sessions.has(session) && this.#sessions.size >= MAX_SESSIONS && first !== undefined)
      this.#endSession(first);
    this.#sessions.set(session, Date.now() + SESSION_TTL_MS);
  }

  /** There is one clipboard, and each step with it has a yes of its own: the next one comes when the one before is over. */
  execute(partition: string, command: HostCommand): Promise<CommandAnswer> {
    if (!CLIPBOARD_STEPS.includes(command.action)) return this.#execute(partition, command);
    const stopped = this.#around.untilStopped();
    return this.#clipboard.run("", async () => {
      // Whoever has stopped the one before isn't asked about the next.
      if (stopped.aborted) throw interrupted();
      return this.#execute(partition, command);
    });
  }

  async #execute(partition: string, command: HostCommand): Promise<CommandAnswer> {
    const { control } = this.#around;
    await control.prune();
    const { action, session_id } = command;
    if (action === "ui.task-complete") {
      const task = control.activeTask(partition, session_id);
      if (!task) throw new Refusal("pc_ui_no_task", "there is no task");
      const completed = await control.completeTask(task);
      this.#endSession(session_id);
      return { success: true, action, task: completed };
    }
    this.#keepSession(session_id);
    const task = await this.#taskFor(partition, command);
    const answer = this.#carryOut(partition, task, command);
    if (!this.#agreed.has(command)) return answer;
    return answer.finally(async () => {
      // The yes was for this one step.
      if (task.allowedScopes.every((scope) => scope === CLIPBOARD)) await control.completeTask(task).catch(() => {});
    });
  }

  async #carryOut(partition: string, task: PCUITask, command: HostCommand): Promise<CommandAnswer> {
    const { control } = this.#around;
    const { action, params, session_id } = command;
    // What the user does by their own hand is nobody's to look at, but an earlier step may need its end.
    const isOpen = control.receipt(String(params["operation_id"]))?.status === "outcome_unknown";
    const isHeld = task.state === "paused_by_user" || task.state === "disconnected";
    if (isHeld && !(action === "ui.verify" && isOpen)) throw interrupted();
    if (action === "ui.verify") return this.#verify(task, command);
    const looks: Record<string, () => Promise<Given>> = {
      "ui.list-apps": async () => ({
        apps: sanitizePCUIApplications(await this.#look(command, "list_apps", {}, "list applications")),
      }),
      "ui.list-windows": async () => {
        const app = requiredText(params, "app", 256);
        return { app, windows: await this.#windowsOf(command, app, params["include_hidden"] === true) };
      },
      "ui.snapshot": () => this.#snapshot(partition, task, command, params, params["include_screenshot"] === true),
      "ui.desktop-snapshot": () => this.#desktopSnapshot(partition, task, command),
      "ui.zoom": () => this.#zoom(partition, task, command),
      "ui.clipboard-read": async () => {
        const include_text = params["include_text"] === true;
        const isAgreed = !include_text || this.#agreed.has(command);
        if (!isAgreed && !(await this.#around.confirmAction(undefined, command, "", untilDeadline(command))))
          throw denied();
        const asked = { session: session_id, include_text };
        return clipboardOf(await this.#look(command, "clipboard_read", asked, "read the clipboard"), include_text);
      },
    };
    const look = looks[action];
    if (look) return { success: true, action, ...(await look()) };
    return this.#change(partition, task, command);
  }

  /** The user agrees to a program for ten minutes, and is asked anew for another one. */
  async #taskFor(partition: string, command: HostCommand): Promise<PCUITask> {
    const { control, confirmTask, confirmAction, input } = this.#around;
    const { session_id } = command;
    const known = control.activeTask(partition, session_id);
    const app = this.#programOf(command, known);
    if (known && control.allows(known, app)) return known;
    if (known?.state === "paused_by_user") throw interrupted();
    const task = known ?? control.create(partition, session_id);
    // Who only copies something needn't see any program.
    const isClipboard = app === undefined && CLIPBOARD_STEPS.includes(command.action);
    const isAgreed = isClipboard
      ? await confirmAction(undefined, command, this.#nameOf(command, []), untilDeadline(command))
      : await confirmTask(app, untilDeadline(command));
    // It may have been ended while the user was asked.
    if (control.activeTask(partition, session_id) !== task) throw interrupted();
    if (!isAgreed) {
      await control.refuse(task);
      throw new Refusal("pc_ui_task_denied", "the user didn't agree");
    }
    if (isClipboard) this.#agreed.add(command);
    await (isClipboard ? control.authorize(task, app, CLIPBOARD) : control.authorize(task, app));
    await input().begin(
      () => void control.takeover(partition).then(() => this.invalidatePartitionSnapshots(partition)),
    );
    return task;
  }

  /** What is acted on counts, not what the command calls it. Undefined for the whole desktop. */
  #programOf({ action, params, session_id }: HostCommand, task: PCUITask | undefined): string | undefined {
    if (["ui.list-apps", "ui.desktop-snapshot"].includes(action) || params["scope"] === "desktop") return undefined;
    const target = this.#windows.get(session_id)?.window.app;
    if (action === "ui.launch") return requiredText(params, "app", 256);
    const names = ["ui.list-windows", "ui.snapshot", "ui.verify"].includes(action);
    if (names && typeof params["app"] === "string") return params["app"];
    const needsNone = action === "ui.verify" || CLIPBOARD_STEPS.includes(action);
    if (target === undefined && !needsNone) throw stale();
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
    return this.#lookAt(partition, task, command, window, withPicture);
  }

  async #lookAt(partition: string, task: PCUITask, command: HostCommand, window: PCUIWindow, withPicture: boolean) {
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

  /** A part of the window, enlarged. Agents may point into that picture, too. */
  async #zoom(partition: string, task: PCUITask, command: HostCommand) {
    const part = partOf(command.params);
    const before = this.#windowTargetOf(command);
    if (part && !before.size)
      throw new Refusal("pc_ui_invalid_params", "Take a fresh screenshot snapshot before a pixel action.");
    if (before.size) assertWithin(command.params, before.size.width, before.size.height);
    const seen = await this.#snapshot(partition, task, command, this.#windowOf(command), true);
    const target = this.#windows.get(command.session_id);
    if (!part || !target?.size || !("screenshot_b64" in seen)) return seen;
    // Its window has another size by now, so that the part would be another one.
    if (target.size.width !== before.size?.width || target.size.height !== before.size.height) throw stale();
    const scale = Math.min(ZOOM_EDGE / Math.max(part.width, part.height), MOST_ZOOM);
    const size = { width: Math.round(part.width * scale), height: Math.round(part.height * scale) };
    const bytes = Buffer.from(seen.screenshot_b64, "base64");
    const drawn = await this.#pictures.draw(bytes, ZOOM_EDGE, ZOOM_WITHIN_MS, { from: part, to: size });
    if (!drawn) throw new Refusal("pc_ui_screenshot_unavailable", "The picture couldn't be enlarged.");
    this.#windows.set(command.session_id, { ...target, zoom: { part, size } });
    return {
      ...seen,
      screenshot_b64: Buffer.from(drawn).toString("base64"),
      screenshot_mime_type: "image/jpeg" as const,
      screenshot_width: size.width,
      screenshot_height: size.height,
    };
  }

  async #desktopSnapshot(partition: string, task: PCUITask, command: HostCommand): Promise<Given> {
    const asked = { session: command.session_id };
    const seen = await this.#look(command, "get_desktop_state", asked, "capture the desktop");
    const picture = sanitizedScreenshot(seen);
    if (!picture)
      throw new Refusal("pc_ui_screenshot_unavailable", "The desktop screenshot could not be safely validated.");
    const size = { width: picture.screenshot_width, height: picture.screenshot_height };
    this.#desktops.set(command.session_id, {
      kind: "desktop",
      partition,
      size,
      // Others take points as they are in their picture, whatever else they tell.
      origin: this.#hasOwnDriver ? screenshotOrigin(seen) : { x: 0, y: 0 },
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
    const target = this.#targetOf(command);
    let does = stepOf(command, target);
    const app = target.kind === "window" ? target.window.app : target.kind === "none" ? target.app : undefined;
    if (task.needsFreshObserve && target.kind !== "none") throw stale();
    await control.admit(task, operationId, action, targetFingerprint(action, params, app));
    let hasBegun = false;
    try {
      const hits = await this.#hitBy(task, command, target, does);
      const isAsked = isSensitiveAction(command, hits);
      if (isAsked) {
        control.confirming(task);
        const what = this.#nameOf(command, hits);
        if (!this.#agreed.has(command) && !(await confirmAction(app, command, what, untilDeadline(command))))
          throw denied();
        // Until then the question may still have the keys.
        await input().look();
      }
      // No other agent's step comes between the last look and the touch, or into the midst of a text.
      const payload = await this.#hand.run("", async () => {
        let fresh = target;
        if (target.kind === "window") {
          // With each look a driver gives the elements new handles, and forgets the old ones.
          fresh = { ...target, set: await this.#assertFresh(command, target) };
          does = stepOf(command, fresh);
        }
        const now = await this.#finder.again(command, fresh, does, hits);
        // The user has agreed to what was there, and to nothing that has come since.
        if (!isAsked && isSensitiveAction(command, now)) throw stale();
        await input().look();
        await control.beginMutation(task, operationId);
        hasBegun = true;
        const given = { ...does.parameters, session: command.session_id, ...this.#finder.toCompare(command, now) };
        return input().during(() => this.#run(command, does.tool, given));
      });
      await this.#assertNotTaken(task, payload, operationId);
      if (payload["status"] === "stale") {
        if (payload["has_begun"] === true) {
          await control.failMutation(task, operationId, true, "stale");
          throw new Refusal("pc_ui_snapshot_stale", "the window changed meanwhile, and only a part of this is done");
        }
        await control.rejectMutation(task, operationId, "stale");
        throw stale();
      }
      control.verifying(task);
      const ok = payload["isError"] !== true && payload["status"] !== "refused";
      if (!ok) {
        // A clear no has changed nothing. Without a window there is nothing to look at again: any word counts.
        if (payload["status"] === "refused" || target.kind === "none")
          await control.rejectMutation(task, operationId, "refused");
        else await control.failMutation(task, operationId, true, "refused");
        const what = action === "ui.launch" ? "launch the application" : "write the clipboard";
        const error = target.kind === "none" ? `PC UI driver could not ${what}` : whyNotTaken(payload);
        return { success: false, code: "pc_ui_action_refused", error };
      }
      if (action === "ui.launch") return await this.#launched(partition, task, command, operationId, payload);
      if (target.kind === "window" && action !== "ui.kill-app")
        await this.#refresh(partition, task, command, target.window);
      const needsLook = task.needsFreshObserve;
      const projection = await control.completeMutation(task, operationId, action);
      if (target.kind === "none") task.needsFreshObserve = needsLook;
      return { success: true, action, ok, operation_id: operationId, task: projection };
    } catch (error) {
      const receipt = control.receipt(operationId);
      if (!hasBegun) await control.rejectMutation(task, operationId, codeOf(error)).catch(() => {});
      else if (receipt?.status === "running")
        await control.failMutation(task, operationId, true, codeOf(error)).catch(() => {});
      throw error;
    }
  }

  /** By the user's hand, or at their word. */
  async #assertNotTaken(task: PCUITask, { status }: Payload, operationId?: string): Promise<void> {
    if (status !== "interrupted" && status !== "stopped") return;
    const { control } = this.#around;
    await control.takeover(task.partition);
    this.invalidatePartitionSnapshots(task.partition);
    if (operationId !== undefined) await control.failMutation(task, operationId, false, "interrupted");
    throw interrupted();
  }

  /** To find out, the mouse moves and the window comes forward: not while another agent works, and not under the user's hand. */
  #hitBy(task: PCUITask, command: HostCommand, target: Target, does: Does): Promise<JudgedHit[]> {
    const { input } = this.#around;
    return this.#finder.find(command, target, does, (work) =>
      this.#hand.run("", async () => {
        await input().look();
        if (task.state === "paused_by_user") throw interrupted();
        const payload = await input().during(work);
        await this.#assertNotTaken(task, payload);
        return payload;
      }),
    );
  }

  /** A program counts as open once it has a window, and that is what the agent sees then. */
  async #launched(
    partition: string,
    task: PCUITask,
    command: HostCommand,
    operationId: string,
    payload: Payload,
  ): Promise<CommandAnswer> {
    const { control } = this.#around;
    const { action } = command;
    const asked = requiredText(command.params, "app", 256);
    const launched = launchOf(payload, asked);
    if (!launched) throw new Refusal("pc_ui_launch_failed", "PC UI driver could not launch the application");
    const { isPending, ...told } = launched;
    const window = await this.#windowOfLaunched(command, launched).catch(() => undefined);
    this.#windows.delete(command.session_id);
    let projection = await control.completeMutation(task, operationId, action);
    const look = async () => window && (await this.#lookAt(partition, task, command, window, false)).task;
    // A program that has just begun may not answer the first time. It is open all the same.
    const seen = await look()
      .catch(look)
      .catch((error: unknown) => this.#around.log("info", `[computer-control] ${told.app} can't be read`, error));
    if (seen) projection = seen;
    else task.needsFreshObserve = true;
    if (isPending && !window) {
      const error = `The application ${asked} started without a visible window.`;
      return { success: false, code: "pc_ui_window_not_ready", error };
    }
    const window_ready = told.window_ready || window !== undefined;
    return { success: true, action, ...told, window_ready, operation_id: operationId, task: projection };
  }

  /** Its own window, before one that only names it. A program that has just begun needs a moment. */
  async #windowOfLaunched(command: HostCommand, { app, isPending }: Launched): Promise<PCUIWindow | undefined> {
    const name = app.toLowerCase();
    const until = Math.min(Date.now() + DRIVER_TIMEOUT_MS, command.deadline_ms) - LAST_LOOK_MS;
    for (;;) {
      const all = await this.#allWindows(command);
      const named = all.filter(({ app: of, title }) => `${of} ${title}`.toLowerCase().includes(name));
      const found = [
        ...named.filter((one) => one.app.toLowerCase() === name),
        ...named.filter((one) => one.app.toLowerCase().includes(name)),
        ...named,
      ];
      for (const window of found) if (!(await this.#isOurs(window.pid))) return window;
      if (!isPending || Date.now() + LOOK_MS >= until) return undefined;
      await pause(LOOK_MS);
    }
  }

  /** What the user reads of a step: the question that a button answers, the button, and what would be typed. */
  #nameOf({ action, params }: HostCommand, hits: readonly JudgedHit[]): string {
    const { text, key, value, app, element } = params;
    const keys = typeof key === "string" ? [...modifiersOf(params), key].join("+") : undefined;
    const things = hits.flatMap(({ thing, set }) => {
      const named = set.elements.find((one) => one["index"] === element);
      if (!thing) return [named?.["name"]];
      return thing.editable && !named ? [] : [isAnswer(thing.name) && thing.about, thing.name || named?.["name"]];
    });
    const words = [...things, text ?? value ?? keys ?? (action === "ui.launch" && app)];
    return [...new Set(words.filter((word) => typeof word === "string" && word))].join("\n");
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
    const look = () => this.#windowState(command, window, false);
    // A busy program may not answer the first time, and that alone doesn't mean that its window has gone.
    const state = await look()
      .catch(look)
      .catch((error: unknown) => {
        this.#around.log("info", `[computer-control] a window of ${app} (${pid}, ${window_id}) can't be read`, error);
      });
    const before = this.#windows.get(command.session_id);
    if (!state || !before) {
      task.needsFreshObserve = true;
      this.#windows.delete(command.session_id);
      return;
    }
    const set = sanitizePCUIElements(state);
    const after = { ...before, partition, set, stateFingerprint: stateFingerprint(state) };
    if (command.action === "ui.set-window-frame") {
      // What was seen at the old size says nothing of places in the new one.
      delete after.size;
      delete after.zoom;
      after.window = (await this.#windowsOf(command, app, false)).find((one) => one.window_id === window_id) ?? window;
    }
    this.#windows.set(command.session_id, after);
  }

  async #assertFresh(command: HostCommand, target: WindowTarget): Promise<ElementSet> {
    const { app, pid, window_id: id } = target.window;
    const listed = await this.#windowsOf(command, app, false);
    const now = listed.find((one) => one.pid === pid && one.window_id === id);
    if (!now || (pointsAtPixels(command.params) && !isSameSize(now.bounds, target.window.bounds))) throw stale();
    const state = await this.#windowState(command, target.window, false);
    if (stateFingerprint(state) !== target.stateFingerprint) throw stale();
    return sanitizePCUIElements(state);
  }

  async #windowsOf(command: HostCommand, app: string, withHidden: boolean): Promise<PCUIWindow[]> {
    const payload = await this.#look(command, "list_windows", { on_screen_only: !withHidden }, "list windows");
    const listed = sanitizePCUIWindows(payload, app, withHidden);
    const areOurs = await Promise.all(listed.map(({ pid }) => this.#isOurs(pid)));
    return listed.filter((_, at) => !areOurs[at]);
  }

  async #allWindows(command: HostCommand): Promise<PCUIWindow[]> {
    const payload = await this.#look(command, "list_windows", { on_screen_only: true }, "list windows");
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

  /** Nothing seen isn't the same as nothing there. */
  async #look(command: HostCommand, tool: string, parameters: Given, what: string): Promise<Payload> {
    const payload = await this.#run(command, tool, parameters);
    if (payload["isError"] === true) throw new Refusal("pc_ui_driver_failed", `PC UI driver could not ${what}`);
    return payload;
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

  #targetOf(command: HostCommand): Target {
    const { action, params } = command;
    const needsNone = action === "ui.launch" || action === "ui.clipboard-write";
    if (needsNone) return { kind: "none", app: action === "ui.launch" ? requiredText(params, "app", 256) : undefined };
    return params["scope"] === "desktop" ? this.#desktopOf(command) : this.#windowTargetOf(command);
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

const denied = () => new Refusal("pc_ui_action_denied", "the user didn't agree");
const codeOf = (error: unknown) => (error instanceof Refusal ? error.code : "failed");
const untilDeadline = ({ deadline_ms }: HostCommand) =>
  AbortSignal.timeout(Math.max(1, Math.min(60_000, deadline_ms - Date.now())));
const isSameSize = (one: PCUIWindow["bounds"], other: PCUIWindow["bounds"]) =>
  one?.width === other?.width && one?.height === other?.height;

function isAsExpected(wanted: Given, window: PCUIWindow | undefined): boolean {
  if ((wanted["exists"] ?? true) !== (window !== undefined)) return false;
  const bounds = wanted["bounds"];
  if (!isRecord(bounds) || !window) return true;
  const slack = typeof bounds["tolerance_px"] === "number" ? bounds["tolerance_px"] : 0;
  return (["x", "y", "width", "height"] as const).every(
    (name) => Math.abs((window.bounds?.[name] ?? NaN) - (bounds[name] as number)) <= slack,
  );
}

/** What the system doesn't tell of an element isn't confirmed. */
function isElementExpected(
  { selector, enabled, selected, value_equals: value }: Given & { selector: Given },
  element: Payload,
) {
  const { role, label_contains: label } = selector;
  const has = (name: string, wanted: unknown) =>
    typeof wanted !== "string" || String(element[name]).toLowerCase().includes(wanted.toLowerCase());
  if (!has("role", role) || !has("name", label)) return false;
  if (typeof enabled === "boolean" && element["enabled"] !== enabled) return false;
  if (typeof selected === "boolean" && element["selected"] !== selected) return false;
  return typeof value !== "string" || element["value"] === value;
}
