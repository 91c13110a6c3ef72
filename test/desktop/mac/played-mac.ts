/**
 * Runs by itself: the ways to other programs of a Mac, over functions that answer as the system's documentation says.
 * Whatever is declared wrongly for the system fails here, too.
 */
import koffi from "koffi";

type Thing = { kind: number; value: unknown };
type Ref = bigint;
const things: Thing[] = [];
const [TEXT, NUMBER, FLAG, LIST, RECORD, ELEMENT, MEASURE] = [1, 2, 3, 4, 5, 6, 7];
const make = (kind: number, value: unknown): Ref => BigInt(things.push({ kind, value }));
const at = (ref: Ref) => things[Number(ref) - 1]!;
const textAt = (ref: Ref) => at(ref).value as string;
const listAt = (ref: Ref) => at(ref).value as Ref[];
const recordAt = (ref: Ref) => at(ref).value as [Ref, Ref][];
const factsAt = (ref: Ref) => at(ref).value as Facts;

/** Addresses stay what they are. */
function of(value: unknown): Ref {
  if (typeof value === "bigint") return value;
  if (typeof value === "string") return make(TEXT, value);
  if (typeof value === "number") return make(NUMBER, value);
  if (typeof value === "boolean") return make(FLAG, value);
  if (Array.isArray(value)) return make(LIST, value.map(of));
  return make(
    RECORD,
    Object.entries(value as object).map((entry) => entry.map(of)),
  );
}

type Facts = Record<string, unknown>;
const element = (role: string, facts: Facts = {}, children: Ref[] = []): Ref => {
  const [place, size] = [make(MEASURE, [10, 20]), make(MEASURE, [100, 30])];
  const usual = { AXEnabled: true, AXFocused: false, AXPosition: place, AXSize: size, AXChildren: children };
  return make(ELEMENT, { AXRole: role, ...usual, ...facts });
};
const name = element("AXTextField", { AXTitle: "Name", AXValue: "ann", AXFocused: true });
const secret = element("AXTextField", { AXSubrole: "AXSecureTextField", AXValue: "correcthorse" });
const greeting = element("AXStaticText", { AXValue: "Welcome back" });
const window = element("AXWindow", { AXTitle: "Sign in" }, [
  greeting,
  element("AXGroup", {}, [name, secret]),
  element("AXButton", { AXTitle: "Go on" }),
]);
const program = element("AXApplication", { AXWindows: [window], AXFocusedUIElement: name, AXFocusedWindow: window });
const everything = element("AXSystem", { AXFocusedApplication: program });
const PID = 42;
const WINDOW = 77;
const done: string[] = [];

const fill = (to: { [at: number]: unknown }, values: readonly unknown[]) => void Object.assign(to, values);
const played: Record<string, (...given: never[]) => unknown> = {
  CFGetTypeID: (ref: Ref) => at(ref).kind,
  CFStringGetTypeID: () => TEXT,
  CFNumberGetTypeID: () => NUMBER,
  CFBooleanGetTypeID: () => FLAG,
  CFArrayGetTypeID: () => LIST,
  CFDictionaryGetTypeID: () => RECORD,
  CFStringGetLength: (ref: Ref) => textAt(ref).length,
  CFStringGetCharacters: (ref: Ref, { length }: { length: number }, to: Uint16Array) =>
    fill(
      to,
      Array.from({ length }, (_, n) => textAt(ref).charCodeAt(n)),
    ),
  CFNumberGetValue: (ref: Ref, _: number, to: number[]) => (fill(to, [at(ref).value]), true),
  CFBooleanGetValue: (ref: Ref) => at(ref).value,
  CFArrayGetCount: (ref: Ref) => listAt(ref).length,
  CFArrayGetValueAtIndex: (ref: Ref, n: number) => listAt(ref)[n],
  CFArrayCreate: (_: null, list: BigUint64Array) => make(LIST, [...list]),
  CFDictionaryGetCount: (ref: Ref) => recordAt(ref).length,
  CFDictionaryGetKeysAndValues(ref: Ref, keys: BigUint64Array, values: BigUint64Array) {
    const entries = recordAt(ref);
    fill(
      keys,
      entries.map(([key]) => key),
    );
    fill(
      values,
      entries.map(([, value]) => value),
    );
  },
  CFStringCreateWithCharacters: (_: null, letters: Uint16Array) => make(TEXT, String.fromCharCode(...letters)),
  CGWindowListCopyWindowInfo: () =>
    of([
      { kCGWindowLayer: 25, kCGWindowNumber: 1, kCGWindowOwnerPID: 9 },
      {
        kCGWindowLayer: 0,
        kCGWindowNumber: WINDOW,
        kCGWindowOwnerPID: PID,
        kCGWindowOwnerName: "Mail",
        kCGWindowBounds: { X: 1, Y: 2, Width: 300, Height: 200 },
      },
    ]),
  proc_pidpath: (_: number, to: Buffer) => to.write("/Applications/Mail.app/Contents/MacOS/Mail"),
  AXUIElementCreateApplication: () => program,
  AXUIElementCreateSystemWide: () => everything,
  AXUIElementGetPid: (_: Ref, to: number[]) => (fill(to, [PID]), 0),
  _AXUIElementGetWindow: (_: Ref, to: number[]) => (fill(to, [WINDOW]), 0),
  AXUIElementCopyAttributeValue(ref: Ref, wanted: Ref, to: Ref[]) {
    const value = factsAt(ref)[textAt(wanted)];
    if (value === undefined) return -25_212;
    fill(to, [of(value)]);
    return 0;
  },
  AXUIElementCopyMultipleAttributeValues(ref: Ref, wanted: Ref, _: number, to: Ref[]) {
    const facts = factsAt(ref);
    // What isn't there comes as an error within the list.
    fill(to, [of(listAt(wanted).map((one) => of(facts[textAt(one)] ?? make(MEASURE, undefined))))]);
    return 0;
  },
  AXValueGetValue(ref: Ref, _: number, to: Float64Array) {
    const value = at(ref)?.kind === MEASURE ? (at(ref).value as number[] | undefined) : undefined;
    if (value) fill(to, value);
    return value !== undefined;
  },
  AXUIElementPerformAction(ref: Ref, action: Ref) {
    done.push(`${textAt(action)} ${String(factsAt(ref)["AXTitle"])}`);
    return 0;
  },
};

/** What is typed while somebody waits for it: a letter, and the key that makes it large. */
const typed = [
  [10, { number: 40, flags: 0, letters: "K" }],
  [12, { number: 56, flags: 0x20000, letters: "" }],
] as const;
type Typed = (typeof typed)[number][1];
const typedAt = (ref: Ref) => at(ref).value as Typed;
let hearKey = (_proxy: null, _kind: number, _event: Ref): unknown => undefined;
Object.assign(played, {
  CGEventTapCreate(_: number, __: number, ___: number, ____: number, hear: typeof hearKey) {
    hearKey = hear;
    return make(ELEMENT, {});
  },
  CGEventGetIntegerValueField: (ref: Ref) => typedAt(ref).number,
  CGEventGetFlags: (ref: Ref) => typedAt(ref).flags,
  CGEventKeyboardGetUnicodeString(ref: Ref, _: number, many: number[], to: Uint16Array) {
    const { letters } = typedAt(ref);
    fill(many, [letters.length]);
    fill(
      to,
      Array.from(letters, (letter) => letter.charCodeAt(0)),
    );
  },
  CFRunLoopRunInMode() {
    for (const [kind, event] of typed) hearKey(null, kind, make(ELEMENT, event));
    return 4;
  },
});

/** Titles and numbers of the lines that the menu gets, in their order. */
const menu: unknown[] = [];
/** What the system is asked to tell of. */
const noticed: string[] = [];
Object.assign(played, {
  sel_registerName: (name: string) => of(name),
  objc_getClass: (name: string) => of(name),
  objc_msgSend(_: Ref, message: Ref, given: Ref | number, ...more: Ref[]) {
    const name = textAt(message);
    if (name === "setTitle:") menu.push(textAt(given as Ref));
    if (name === "setTag:") menu.push(given);
    if (name.startsWith("addObserver:")) noticed.push(textAt(more[1]!));
    return name.startsWith("nextEvent") ? null : make(ELEMENT, {});
  },
  RegisterEventHotKey(key: number, held: number, _: object, __: unknown, ___: number, to: Ref[]) {
    fill(to, [make(ELEMENT, { key, held })]);
    return 0;
  },
});

let declared = 0;
const load = () => ({
  func(declaration: string, result?: string, given?: string[]) {
    const called = /(\w+)\(/.exec(declaration)?.[1] ?? declaration;
    const own = `${called}${declared++}`;
    if (result && given) koffi.proto(own, result, given);
    else koffi.proto(declaration.replace(`${called}(`, `${own}(`));
    return played[called] ?? (() => 0);
  },
  symbol: () => koffi.alloc("void*", 1) as unknown,
});
// The system calls them back as they are.
Object.assign(koffi, { load, register: (called: unknown) => called });

const { frontWindow } = await import("#platform/mac/window-list.ts");
const { elementsOf, focusOf, pressElement, readWindow } = await import("#platform/mac/window-texts.ts");
await Promise.all(["pasteboard", "input", "rights-calls"].map((file) => import(`#platform/mac/${file}.ts`)));
const { StatusItem } = await import("#platform/mac/status-item.ts");
const { HotKeys } = await import("#platform/mac/hot-keys.ts");
const item = new StatusItem(() => {});
const lines = [{ label: "Open", id: 1 }, {}, { label: "More", lines: [{ label: "Off" }] }, { label: "Quit", id: 2 }];
for (const tooltip of ["Tolv", "2 tasks run"]) item.show({ icon: new Uint8Array(8), tooltip, lines });
item.pump();
const { hearSessionEnd, hearSleep } = await import("#platform/mac/sleep.ts");
hearSleep(() => {});
hearSessionEnd(() => {});
const keys = new HotKeys(() => {});
const claimed = ["CommandOrControl+Shift+K", "Alt+Nothing"].map((accelerator, id) => keys.claim(id, accelerator));
const { tapKeys } = await import("#platform/mac/key-tap.ts");
const heard: unknown[] = [];
tapKeys((event) => heard.push(event))();
const front = frontWindow()!;
const { elements } = elementsOf(front, 100);
const isPressed = pressElement(elements.at(-1)!);
const { nameInList } = await import("#platform/mac/rights-calls.ts");
const told = {
  nameInList: nameInList(),
  heard,
  menu,
  noticed,
  claimed,
  front,
  read: readWindow(front, 100),
  focus: focusOf(front),
  elements,
  isPressed,
  done,
};
process.stdout.write(JSON.stringify(told));
