import { type OfficeAgentState, statesAtWork } from "../../domain/office-agent.ts";

export interface LabelContent {
  name: string;
  accent: string;
  state: OfficeAgentState;
}
/** More names than this hide the office that they belong to. Then only who is chosen or pointed at has one. */
export const MOST_LABELS = 15;
const LABEL_HEIGHT = 27;
const SIGN_WIDTH = 28;
/** With the room above it. */
const BUTTON_HEIGHT = 48;
/** What lies over the picture around somebody, in its pixels. */
export interface Surrounded {
  id: string;
  left: number;
  top: number;
  width: number;
  height: number;
}
interface Placed {
  root: HTMLElement;
  /** Nothing while it isn't seen. */
  place: string | null;
}
interface Label extends Placed {
  key: string;
  content: LabelContent;
  named: HTMLElement;
  sign: HTMLElement;
  lamp: HTMLElement;
  /** What it shows now; empty when that is nothing. */
  shows: string;
  /** 0 until it was measured. */
  width: number;
  /** The foot of a sign at its end. */
  end: { x: number; y: number };
}
/** What somebody is at, or wants from the user. */
const signs: Readonly<Record<OfficeAgentState, string>> = {
  idle: "",
  thinking: "🧠",
  tool: "🛠️",
  replying: "💬",
  clarify: "❓",
  done: "✅",
  error: "⚠️",
};

const element = (className: string, text = "") => {
  const made = document.createElement("span");
  made.className = className;
  made.textContent = text;
  return made;
};

/** Names over the figures, and what they are at: plain elements that are moved, not drawn anew. */
export class OfficeLabels {
  readonly #layer: HTMLElement;
  readonly #labels = new Map<string, Label>();
  readonly #signs = new Map<string, Placed>();
  #selected: string | null = null;
  #hovered: string | null = null;
  #news: ReadonlyMap<string, "done" | "error"> = new Map();
  #surrounded: Surrounded | null = null;

  constructor(layer: HTMLElement) {
    this.#layer = layer;
  }

  set(contents: ReadonlyMap<string, LabelContent>): void {
    for (const [id, { root }] of this.#labels) {
      if (contents.has(id)) continue;
      root.remove();
      this.#labels.delete(id);
    }
    for (const [id, content] of contents) {
      const key = `${content.name}\n${content.accent}`;
      const known = this.#labels.get(id);
      if (known?.key === key) known.content = content;
      else {
        known?.root.remove();
        this.#labels.set(id, this.#make(id, key, content));
      }
    }
    this.#write();
  }
  #make(id: string, key: string, content: LabelContent): Label {
    const root = element(
      "absolute top-0 left-0 flex items-center gap-2 rounded-control bg-elevated px-2 py-0.5 text-footnote font-medium whitespace-nowrap text-primary shadow-float will-change-transform data-[selected=true]:outline-2 data-[selected=true]:outline-accent",
    );
    root.dataset["officeResidentIdentity"] = id;
    root.hidden = true;
    const named = element("flex items-center gap-2");
    const dot = element("size-1.5 rounded-full");
    dot.style.backgroundColor = content.accent;
    named.append(dot, element("max-w-40 truncate", content.name));
    const [sign, lamp] = [element(""), element("size-1.5 rounded-[1.5px] bg-lamp motion-blink")];
    root.append(named, sign, lamp);
    this.#layer.append(root);
    return { root, key, content, named, sign, lamp, shows: "", place: "", width: 0, end: { x: 0, y: 0 } };
  }

  setHidden(isHidden: boolean): void {
    this.#layer.hidden = isHidden;
  }
  select(id: string | null): void {
    this.#selected = id;
    this.#write();
  }
  hover(id: string | null): void {
    this.#hovered = id;
    this.#write();
  }
  /** Who is asked what they can do: nobody else has a name among the buttons around them. */
  surround(place: Surrounded | null): void {
    this.#surrounded = place;
    this.#write();
  }
  /** How the work of those has ended who have something that nobody has read. */
  setNews(endings: ReadonlyMap<string, "done" | "error">): void {
    this.#news = endings;
    this.#write();
  }
  #write(): void {
    const areNamed = this.#labels.size <= MOST_LABELS;
    const selected = this.#surrounded?.id ?? this.#selected;
    for (const [id, label] of this.#labels) {
      const { root, named, sign, lamp, content } = label;
      const [isSelected, isNamed] = [id === selected, areNamed || id === selected || id === this.#hovered];
      const says = signs[content.state] || signs[this.#news.get(id) ?? "idle"];
      const isAtWork = statesAtWork.has(content.state);
      const shows = isNamed || says ? `${isSelected} ${isNamed} ${says} ${isAtWork}` : "";
      if (shows === label.shows) continue;
      Object.assign(label, { shows, width: 0 });
      root.dataset["selected"] = String(isSelected);
      named.hidden = !isNamed;
      sign.textContent = says;
      sign.hidden = says === "";
      lamp.hidden = !isAtWork;
      if (!shows) this.#move(label, "");
    }
  }

  /** What somebody on the street makes of it, as a sign over them. */
  say(signs: readonly { id: string; label: string; point: { x: number; y: number } | null }[]): void {
    const shown = new Set(signs.map(({ id }) => id));
    for (const [id, { root }] of this.#signs) {
      if (shown.has(id)) continue;
      root.remove();
      this.#signs.delete(id);
    }
    for (const { id, label, point } of signs) {
      let sign = this.#signs.get(id);
      if (!sign) {
        const look = "absolute top-0 left-0 rounded-full bg-elevated px-1.5 text-small text-primary shadow-float";
        sign = { root: element(`${look} will-change-transform`), place: null };
        this.#layer.append(sign.root);
        this.#signs.set(id, sign);
      }
      if (sign.root.textContent !== label) sign.root.textContent = label;
      const [x, y] = [Math.round(point?.x ?? 0), Math.round(point?.y ?? 0) - 2];
      this.#move(sign, point ? `translate(${x}px, ${y}px) translate(-50%, -100%)` : "");
    }
  }

  /** Over their heads, but never over each other: whoever stands farther away moves up. Some have a sign beside them. */
  place(points: ReadonlyMap<string, { x: number; y: number }>, withSigns: ReadonlySet<string> = new Set()): void {
    const taken: { left: number; right: number; top: number }[] = [];
    const byDepth = [...this.#labels].sort(
      ([left], [right]) => (points.get(right)?.y ?? 0) - (points.get(left)?.y ?? 0),
    );
    for (const [id, label] of byDepth) {
      const point = label.shows ? points.get(id) : undefined;
      if (point) {
        if (!label.width) {
          label.root.hidden = false;
          label.width = label.root.offsetWidth;
        }
        const half = label.width / 2 + 3;
        const end = point.x + half;
        const [left, right] = [point.x - half, withSigns.has(id) ? end + SIGN_WIDTH + 4 : end];
        let top = this.#beforeButtons(id, left, right, point.y - LABEL_HEIGHT);
        for (const other of taken)
          if (other.left < right && other.right > left && Math.abs(other.top - top) < LABEL_HEIGHT)
            top = other.top - LABEL_HEIGHT;
        if (this.#isCovered(id, left, right, top)) {
          this.#move(label, "");
          label.root.hidden = true;
          continue;
        }
        // From below, so that whoever moves up meets all that lie there.
        const next = taken.findIndex((other) => other.top < top);
        taken.splice(next < 0 ? taken.length : next, 0, { left, right, top });
        label.end = { x: end + SIGN_WIDTH / 2, y: top + LABEL_HEIGHT - 1 };
        this.#move(label, `translate(${Math.round(point.x)}px, ${Math.round(top)}px) translateX(-50%)`);
      } else this.#move(label, "");
    }
  }

  /** Seen from near somebody's own name would lie under the upper buttons: then it stands over them. */
  #beforeButtons(id: string, left: number, right: number, top: number): number {
    const around = this.#surrounded;
    if (around?.id !== id || right < around.left || left > around.left + around.width) return top;
    const isUnder = top + LABEL_HEIGHT > around.top && top < around.top + BUTTON_HEIGHT;
    return isUnder ? around.top - LABEL_HEIGHT : top;
  }
  #isCovered(id: string, left: number, right: number, top: number): boolean {
    if (!this.#surrounded || id === this.#surrounded.id) return false;
    const { left: x, top: y, width, height } = this.#surrounded;
    const [middleX, middleY] = [x + width / 2, y + height / 2];
    const away = Math.hypot(
      Math.max(left - middleX, 0, middleX - right) / width,
      Math.max(top - middleY, 0, middleY - top - LABEL_HEIGHT) / height,
    );
    return away < 0.5;
  }

  /** Where a sign stands beside a name that is in the picture: over it might be another name. */
  endOf(id: string): { x: number; y: number } | undefined {
    const label = this.#labels.get(id);
    return label?.place ? label.end : undefined;
  }

  /** Whole pixels, so that letters stay sharp; nothing is written for who stands still. */
  #move(label: Placed, place: string): void {
    if (label.place === place) return;
    label.place = place;
    label.root.hidden = !place;
    label.root.style.transform = place;
  }

  /** Whose name lies under the pointer. */
  at(x: number, y: number): string | undefined {
    for (const [id, { root, place }] of this.#labels) {
      if (!place) continue;
      const { left, right, top, bottom } = root.getBoundingClientRect();
      if (x >= left && x <= right && y >= top && y <= bottom) return id;
    }
    return undefined;
  }

  dispose(): void {
    this.say([]);
    for (const { root } of this.#labels.values()) root.remove();
    this.#labels.clear();
  }
}
