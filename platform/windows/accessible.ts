import koffi from "koffi";
import { user32 } from "./libraries.ts";

const oleacc = koffi.load("oleacc.dll");
const ole32 = koffi.load("ole32.dll");
const oleaut32 = koffi.load("oleaut32.dll");

koffi.struct("MorvaneVariant", {
  kind: "uint16_t",
  free1: "uint16_t",
  free2: "uint16_t",
  free3: "uint16_t",
  value: "uint64_t",
  more: "uint64_t",
});
const fromWindow = oleacc.func(
  "int __stdcall AccessibleObjectFromWindow(intptr_t window, uint32_t part, const void* kind, _Out_ void** found)",
);
const fromEvent = oleacc.func(
  "int __stdcall AccessibleObjectFromEvent(intptr_t window, uint32_t object, uint32_t child, _Out_ void** found, _Out_ MorvaneVariant* self)",
);
const childrenOf = oleacc.func(
  "int __stdcall AccessibleChildren(void* parent, int32_t first, int32_t many, void* found, _Out_ int32_t* got)",
);
const windowOf = oleacc.func("int __stdcall WindowFromAccessibleObject(void* one, _Out_ intptr_t* window)");
const empty = oleaut32.func("int __stdcall VariantClear(void* value)");
const freeText = oleaut32.func("void __stdcall SysFreeString(void* text)");
const isVisible = user32.func("bool __stdcall IsWindowVisible(intptr_t window)");
const styleOf = user32.func("int32_t __stdcall GetWindowLongW(intptr_t window, int what)");
const classOf = user32.func("int __stdcall GetClassNameW(intptr_t window, _Out_ uint16_t* name, int most)");

/** A method is a place in the table to which the object's first word points. */
const METHOD = {
  askFor: 0,
  keep: 1,
  release: 2,
  parent: 7,
  childCount: 8,
  name: 10,
  value: 11,
  role: 13,
  state: 14,
  focus: 18,
  place: 22,
  at: 24,
  press: 25,
};
const wantsText = koffi.proto("int __stdcall MorvaneText(void* self, MorvaneVariant child, _Out_ void** text)");
const wantsNumber = koffi.proto("int __stdcall MorvaneNumber(void* self, MorvaneVariant child, void* number)");
const wantsCount = koffi.proto("int __stdcall MorvaneCount(void* self, _Out_ int32_t* count)");
const wantsFocus = koffi.proto("int __stdcall MorvaneFocus(void* self, void* found)");
const wantsParent = koffi.proto("int __stdcall MorvaneParent(void* self, _Out_ void** found)");
const wantsAt = koffi.proto("int __stdcall MorvaneAt(void* self, int32_t x, int32_t y, void* found)");
const wantsPlace = koffi.proto(
  "int __stdcall MorvanePlace(void* self, _Out_ int32_t* x, _Out_ int32_t* y, _Out_ int32_t* width, _Out_ int32_t* height, MorvaneVariant child)",
);
const does = koffi.proto("int __stdcall MorvaneDoes(void* self, MorvaneVariant child)");
const asksFor = koffi.proto("int __stdcall MorvaneAsks(void* self, const void* kind, _Out_ void** found)");
const counts = koffi.proto("uint32_t __stdcall MorvaneCounts(void* self)");

type Address = bigint | number;
type Prototype = ReturnType<typeof koffi.proto>;
const call = (object: Address, method: number, like: Prototype, ...given: unknown[]): number =>
  koffi.call(koffi.decode(koffi.decode(object, "void*"), method * 8, "void*"), like, object, ...given) as number;

const ACCESSIBLE = Buffer.from("e03687613d3ccf11810c00aa00389b71", "hex");
const CONTENT = 0xfffffffc;
const [IS_NUMBER, IS_OBJECT] = [3, 9];
const VARIANT = 24;

export const STATE = {
  unavailable: 0x1,
  selected: 0x2,
  focused: 0x4,
  pressed: 0x8,
  checked: 0x10,
  readOnly: 0x40,
  invisible: 0x8000,
  offScreen: 0x10000,
  selectable: 0x200000,
  protected: 0x20000000,
};
export const ROLE = {
  titleBar: 1,
  menuBar: 2,
  scrollBar: 3,
  grip: 4,
  window: 9,
  menu: 11,
  document: 15,
  separator: 21,
  toolBar: 22,
  text: 42,
  comboBox: 46,
  buttons: [43, 56, 57, 62],
};
const HIDES_INPUT = 0x20;

let hasBegun = false;
/** Each thread has to say that it will ask. */
function begin(): void {
  if (!hasBegun) ole32.func("int __stdcall CoInitializeEx(void* free, uint32_t how)")(null, 0);
  hasBegun = true;
}

/** Whatever has a name, a role and a place in a window. It has to be released. */
export class Accessible {
  readonly #object: Address;
  /** Some have no object of their own, only a number at their parent's. */
  readonly #child: number;

  private constructor(object: Address, child = 0) {
    this.#object = object;
    this.#child = child;
  }

  /** What a window shows, without its frame. */
  static of(window: number): Accessible | undefined {
    begin();
    const found: [Address | null] = [null];
    const isThere = fromWindow(window, CONTENT, ACCESSIBLE, found) === 0 && found[0];
    return isThere ? new Accessible(isThere) : undefined;
  }

  /** What an event of a window was about. */
  static ofEvent(window: number, object: number, child: number): Accessible | undefined {
    begin();
    const found: [Address | null] = [null];
    const self = [{ kind: 0, value: 0 }];
    if (fromEvent(window, object >>> 0, child >>> 0, found, self) !== 0 || !found[0]) return undefined;
    return new Accessible(found[0], Number(BigInt(self[0]!.value) & 0xffffffffn));
  }

  get name(): string {
    return this.#text(METHOD.name);
  }

  get value(): string {
    return this.#text(METHOD.value);
  }

  /** Undefined for one that doesn't say; 0 for a role that has only a name. */
  get role(): number | undefined {
    return this.#number(METHOD.role);
  }

  get state(): number {
    return this.#number(METHOD.state) ?? 0;
  }

  get bounds(): { x: number; y: number; width: number; height: number } {
    const [x, y, width, height] = [[0], [0], [0], [0]];
    call(this.#object, METHOD.place, wantsPlace, x, y, width, height, this.#self);
    return { x: x[0]!, y: y[0]!, width: width[0]!, height: height[0]! };
  }

  /** The window that it lies in. */
  get window(): number {
    const found = [0];
    return windowOf(this.#object, found) === 0 ? found[0]! : 0;
  }

  /** A field that hides what is typed there. Some say it only by the way in which their window was made. */
  isSecret(state: number): boolean {
    if (state & STATE.protected) return true;
    const window = this.window;
    const name = new Uint16Array(64);
    const length = classOf(window, name, name.length) as number;
    const kind = String.fromCharCode(...name.subarray(0, length));
    return /edit/i.test(kind) && ((styleOf(window, -16) as number) & HIDES_INPUT) !== 0;
  }

  children(most: number): Accessible[] {
    if (this.#child) return [];
    const count = [0];
    if (call(this.#object, METHOD.childCount, wantsCount, count) !== 0) return [];
    const many = Math.min(count[0]!, most);
    if (many <= 0) return [];
    const [list, got] = [Buffer.alloc(many * VARIANT), [0]];
    if ((childrenOf(this.#object, 0, many, list, got) as number) < 0) return [];
    return Array.from({ length: got[0]! }, (_, at) => this.#read(list, at * VARIANT)).flatMap((one) => one ?? []);
  }

  /** Where the keys go within it; itself, when they go no deeper. */
  get focused(): Accessible | undefined {
    const found = Buffer.alloc(VARIANT);
    if (call(this.#object, METHOD.focus, wantsFocus, found) !== 0) return undefined;
    return this.#read(found, 0);
  }

  /** What lies at a point of the screen within it; undefined when nothing does but itself. */
  at(x: number, y: number): Accessible | undefined {
    const found = Buffer.alloc(VARIANT);
    if (this.#child || call(this.#object, METHOD.at, wantsAt, x, y, found) !== 0) return undefined;
    return this.#read(found, 0);
  }

  get parent(): Accessible | undefined {
    if (this.#child) {
      call(this.#object, METHOD.keep, counts);
      return new Accessible(this.#object);
    }
    const found: [Address | null] = [null];
    if (call(this.#object, METHOD.parent, wantsParent, found) !== 0 || !found[0]) return undefined;
    return Accessible.#from(found[0]);
  }

  /** Does what a click on it does. */
  press(): boolean {
    return call(this.#object, METHOD.press, does, this.#self) === 0;
  }

  release(): void {
    call(this.#object, METHOD.release, counts);
  }

  get #self() {
    return { kind: IS_NUMBER, free1: 0, free2: 0, free3: 0, value: this.#child, more: 0 };
  }

  #read(from: Buffer, at: number): Accessible | undefined {
    const kind = from.readUInt16LE(at);
    if (kind === IS_NUMBER) {
      const child = from.readInt32LE(at + 8);
      if (!child) return undefined;
      call(this.#object, METHOD.keep, counts);
      return new Accessible(this.#object, child);
    }
    const object = from.readBigUInt64LE(at + 8);
    if (kind !== IS_OBJECT || !object) return undefined;
    const one = Accessible.#from(object);
    if (!one) return undefined;
    const role = one.role;
    if (role !== undefined && role !== ROLE.window) return one;
    // The frame of a window within: what it shows is asked for directly.
    const { window } = one;
    one.release();
    return window && window !== this.window && isVisible(window) ? Accessible.of(window) : undefined;
  }

  /** Systems hand out objects of a more general kind. */
  static #from(object: Address): Accessible | undefined {
    const found: [Address | null] = [null];
    const isThere = call(object, METHOD.askFor, asksFor, ACCESSIBLE, found) === 0 && found[0];
    call(object, METHOD.release, counts);
    return isThere ? new Accessible(isThere) : undefined;
  }

  #text(method: number): string {
    const found: [Address | null] = [null];
    if (call(this.#object, method, wantsText, this.#self, found) !== 0 || !found[0]) return "";
    const text = koffi.decode.string16(found[0]);
    freeText(found[0]);
    return text;
  }

  #number(method: number): number | undefined {
    const found = Buffer.alloc(VARIANT);
    if (call(this.#object, method, wantsNumber, this.#self, found) !== 0) return undefined;
    if (found.readUInt16LE(0) === IS_NUMBER) return found.readUInt32LE(8);
    empty(found);
    return 0;
  }
}
