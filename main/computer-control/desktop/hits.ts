import { cut } from "#shared/cut.ts";
import { Refusal } from "../answers.ts";
import type { HostCommand } from "../commands.ts";
import type { Given } from "./parameters.ts";
import { type Hit, hitsOf, type Payload, type PCUIWindow, sanitizePCUIElements } from "./payload.ts";
import type { JudgedHit } from "./sensitive.ts";
import type { Does, Target } from "./steps.ts";
import { isAnswer } from "./words.ts";

export const stale = () => new Refusal("pc_ui_snapshot_stale", "the window isn't as it was when it was looked at");

/** What waits for a dialog takes nothing before that has its answer. */
export function whyNotTaken({ dialog, is_covered: isCovered }: Payload): string {
  if (isCovered === true) return "Another window lies there, and it isn't the one that you have looked at.";
  return typeof dialog === "string"
    ? `The window waits for its dialog "${cut(dialog, 512)}". Take a snapshot of the application to see and answer that first.`
    : "the program didn't take it";
}

/** These touch a window as a whole, and nothing in it. */
const WHOLE = ["ui.focus", "ui.kill-app", "ui.set-window-frame"];
/** Nothing is pressed by these, whatever lies there. */
const PRESS_NOTHING = ["ui.scroll", "ui.move-cursor", "ui.invoke-menu"];

type Around = {
  /** Our own driver knows what lies at a place. Of others only the list of windows is known. */
  isOwn: () => boolean;
  run: (command: HostCommand, tool: string, parameters: Given) => Promise<Payload>;
  /** From the front to the back. */
  allWindows: (command: HostCommand) => Promise<PCUIWindow[]>;
  windowState: (command: HostCommand, window: PCUIWindow) => Promise<Payload>;
  assertNotOurs: (window: PCUIWindow) => Promise<void>;
};
/** What moves the mouse or a window waits for its turn. */
type InTurn = (work: () => Promise<Payload>) => Promise<Payload>;
const atOnce: InTurn = (work) => work();

/** Tells what a step hits at this moment: the window and the thing at its points, or those that have the keys. */
export class HitFinder {
  readonly #around: Around;

  constructor(around: Around) {
    this.#around = around;
  }

  async find(command: HostCommand, target: Target, does: Does, inTurn: InTurn = atOnce): Promise<JudgedHit[]> {
    if (target.kind === "none") return [];
    const { isOwn, assertNotOurs, windowState } = this.#around;
    const isWhole = target.kind === "window" && WHOLE.includes(command.action);
    const hits: Hit[] = isWhole
      ? [{ window: target.window }]
      : await (isOwn() ? this.#told : this.#listed)(command, target, does, inTurn);
    return Promise.all(
      hits.map(async ({ window, thing }) => {
        await assertNotOurs(window);
        // A menu has no list of its own, so that it may have anything.
        const set =
          target.kind === "window"
            ? target.set
            : sanitizePCUIElements(await windowState(command, window).catch(() => ({})));
        const isPointed = placesOf(does.parameters).length > 0 || command.params["element"] !== undefined;
        const found = thing ?? (isPointed ? undefined : set.focused);
        return { window, set, ...(found && { thing: found }) };
      }),
    );
  }

  /** Right before the step. Our own driver compares by itself, at the last moment. */
  async again(command: HostCommand, target: Target, does: Does, before: JudgedHit[]): Promise<JudgedHit[]> {
    if (this.#around.isOwn()) return before;
    const now = await this.find(command, target, does);
    const isSame = now.every(({ window }, at) => window.window_id === before[at]?.window.window_id);
    if (!isSame || now.length !== before.length) throw stale();
    return now;
  }

  /** What our own driver has to find there, or it presses nothing. Others don't know such a wish. */
  toCompare({ action }: HostCommand, hits: readonly JudgedHit[]): Given {
    if (!this.#around.isOwn()) return {};
    const wanted = ({ editable, role, name, about }: NonNullable<Hit["thing"]>) =>
      editable ? { editable } : { role, name, ...(isAnswer(name) && { about }) };
    return {
      hits: hits.map(({ window: { pid, window_id }, thing }) => {
        const isPressed = thing && !PRESS_NOTHING.includes(action);
        return { pid, window_id, ...(isPressed && { thing: wanted(thing) }) };
      }),
    };
  }

  #told = async (command: HostCommand, _: Target, { parameters }: Does, inTurn: InTurn): Promise<Hit[]> => {
    const asked = { ...parameters, session: command.session_id };
    const payload = await inTurn(() => this.#around.run(command, "get_hits", asked));
    if (payload["status"] === "refused") throw new Refusal("pc_ui_action_refused", whyNotTaken(payload));
    if (payload["isError"] === true) throw stale();
    return hitsOf(payload);
  };

  #listed = async (command: HostCommand, target: Target, { parameters }: Does, inTurn: InTurn): Promise<Hit[]> => {
    const meant = target.kind === "window" ? target.window : undefined;
    const hasHandle = ["element_token", "element_index"].some((name) => parameters[name] !== undefined);
    // It reaches the window itself, wherever that lies.
    if (meant && (hasHandle || parameters["delivery_mode"] === "background")) return [{ window: meant }];
    const places = placesOf(parameters);
    const look = async (): Promise<Hit[]> => {
      const all = await this.#around.allWindows(command);
      const bounds = meant && all.find(({ window_id: id }) => id === meant.window_id)?.bounds;
      // Whoever doesn't say where windows are can't say what covers them.
      if (meant && places.length > 0 && !bounds) return [{ window: meant }];
      const size = target.kind === "window" ? target.size : undefined;
      const scale = bounds && size ? bounds.width / size.width : 1;
      const onScreen = ([x, y]: Place): Place => [(bounds?.x ?? 0) + x * scale, (bounds?.y ?? 0) + y * scale];
      const found = places.map((place) => all.find((one) => one.bounds && holds(one.bounds, onScreen(place))));
      const hit = places.length > 0 ? found : [all.find(({ active }) => active) ?? meant];
      return hit.flatMap((window) => (window ? [{ window }] : []));
    };
    const isMeant = (hits: Hit[]) =>
      !meant || (hits.length > 0 && hits.every(({ window }) => window.pid === meant.pid));
    const hits = await look();
    if (isMeant(hits) || !meant) return hits;
    const { pid, window_id } = meant;
    await inTurn(() => this.#around.run(command, "bring_to_front", { pid, window_id, session: command.session_id }));
    const raised = await look();
    if (!isMeant(raised)) throw new Refusal("pc_ui_action_refused", whyNotTaken({ is_covered: true }));
    return raised;
  };
}

type Place = [x: number, y: number];
const placesOf = ({ x, y, from_x, from_y, to_x, to_y }: Given): Place[] =>
  [
    [x, y],
    [from_x, from_y],
    [to_x, to_y],
  ].filter((place): place is Place => place.every((one) => typeof one === "number"));

const holds = (bounds: NonNullable<PCUIWindow["bounds"]>, [x, y]: Place) =>
  x >= bounds.x && y >= bounds.y && x <= bounds.x + bounds.width && y <= bounds.y + bounds.height;
