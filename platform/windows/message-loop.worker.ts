/** Waits for what the system tells: keys, windows that come forward, copies, and clicks on the icon. */
import { parentPort, receiveMessageOnPort } from "node:worker_threads";
import koffi from "koffi";
import { answerTo, type Asked, type Told } from "../common/elsewhere.ts";
import { writeText } from "./clipboard-calls.ts";
import { letOthersComeForward } from "./foreground.ts";
import { kernel32, user32 } from "./libraries.ts";
import { ASKED, type LoopCalls, type LoopEvents } from "./message-loop.ts";
import { RawDevices } from "./raw-devices.ts";
import { TrayIcon } from "./tray-icon.ts";

const port = parentPort!;
const tell = <Name extends keyof LoopEvents>(name: Name, ...given: Parameters<LoopEvents[Name]>) =>
  port.postMessage({ name, given } satisfies Told);

const Procedure = koffi.proto(
  "intptr_t __stdcall MorvaneWindow(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)",
);
koffi.struct("MorvaneClass", {
  style: "uint32_t",
  procedure: koffi.pointer(Procedure),
  classExtra: "int",
  windowExtra: "int",
  module: "intptr_t",
  icon: "intptr_t",
  cursor: "intptr_t",
  background: "intptr_t",
  menu: "str16",
  name: "str16",
});
koffi.struct("MorvaneMessage", {
  window: "intptr_t",
  message: "uint32_t",
  w: "uintptr_t",
  l: "intptr_t",
  time: "uint32_t",
  x: "int32_t",
  y: "int32_t",
});
const Happened = koffi.proto(
  "void __stdcall MorvaneHappened(intptr_t hook, uint32_t event, intptr_t window, int32_t object, int32_t child, uint32_t thread, uint32_t time)",
);

const registerClass = user32.func("uint16_t __stdcall RegisterClassW(MorvaneClass* what)");
const createWindow = user32.func(
  "intptr_t __stdcall CreateWindowExW(uint32_t extra, str16 kind, str16 title, uint32_t style, int x, int y, int width, int height, intptr_t parent, intptr_t menu, intptr_t module, void* given)",
);
const usual = user32.func(
  "intptr_t __stdcall DefWindowProcW(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)",
);
const nextMessage = user32.func(
  "int __stdcall GetMessageW(_Out_ MorvaneMessage* message, intptr_t window, uint32_t from, uint32_t to)",
);
const peek = user32.func(
  "bool __stdcall PeekMessageW(_Out_ MorvaneMessage* message, intptr_t window, uint32_t from, uint32_t to, uint32_t how)",
);
const TAKE_IT = 1;
const dispatch = user32.func("intptr_t __stdcall DispatchMessageW(MorvaneMessage* message)");
const endLoop = user32.func("void __stdcall PostQuitMessage(int code)");
const listenToClipboard = user32.func("bool __stdcall AddClipboardFormatListener(intptr_t window)");
const registerHotKey = user32.func(
  "bool __stdcall RegisterHotKey(intptr_t window, int id, uint32_t held, uint32_t key)",
);
const unregisterHotKey = user32.func("bool __stdcall UnregisterHotKey(intptr_t window, int id)");
const hook = user32.func(
  "intptr_t __stdcall SetWinEventHook(uint32_t from, uint32_t to, intptr_t module, MorvaneHappened* told, uint32_t process, uint32_t thread, uint32_t how)",
);
const unhook = user32.func("bool __stdcall UnhookWinEvent(intptr_t hook)");
const closeInOrder = kernel32.func("bool __stdcall SetProcessShutdownParameters(uint32_t level, uint32_t flags)");
const ownModule = kernel32.func("intptr_t __stdcall GetModuleHandleW(str16 name)");

const MESSAGE = { input: 0x00ff, clipboard: 0x031d, hotKey: 0x0312, power: 0x0218, mayEnd: 0x0011, ends: 0x0016 };
const EVENT = { front: 0x0003, menuOpens: 0x0004, menuCloses: 0x0005, focus: 0x8005 };
/** It wakes by itself first, and then for its user. */
const POWER = { sleeps: 0x4, wakes: 0x12, isBack: 0x7 };
const NO_REPEAT = 0x4000;
const BEFORE_ALL_OTHERS = 0x3ff;
/** The system gives up on a program after five seconds. */
const SESSION_WAITS = 4000;

type Take = (w: number, l: number) => void;
const taken = new Map<number, Take>();

const procedure = koffi.register((window: number, message: number, w: number, l: number): number => {
  try {
    taken.get(message)?.(w, l);
  } catch {
    // An error must not leave through the system's own code.
  }
  return usual(window, message, w, l) as number;
}, koffi.pointer(Procedure));

const module = ownModule(null) as number;
const name = "MorvaneTolvMessages";
const window = (registerClass({
  style: 0,
  procedure,
  classExtra: 0,
  windowExtra: 0,
  module,
  icon: 0,
  cursor: 0,
  background: 0,
  menu: null,
  name,
}),
createWindow(0, name, name, 0, 0, 0, 0, 0, 0, 0, module, null)) as number;

try {
  // Laptops that sleep as phones do tell it only to those that have asked.
  user32.func("intptr_t __stdcall RegisterSuspendResumeNotification(intptr_t window, uint32_t how)")(window, 0);
} catch {
  // All others tell everybody.
}

const devices = new RawDevices(window, (event) => tell("input", event));
const tray = new TrayIcon(window, (message, take) => taken.set(message, take), tell);

/** What was touched waits behind all else, whatever was first. */
function hearTouches(): void {
  const waiting = {};
  while (peek(waiting, window, MESSAGE.input, MESSAGE.input, TAKE_IT)) dispatch(waiting);
}

const happened = koffi.register((_hook: number, event: number, about: number, object: number, child: number) => {
  try {
    // The key or click that led there comes first.
    hearTouches();
    if (event === EVENT.front) tell("front");
    else if (event === EVENT.focus) tell("focus", about, object, child);
    else if (event === EVENT.menuOpens || event === EVENT.menuCloses) tell("menu", event === EVENT.menuOpens);
  } catch {
    // As above.
  }
}, koffi.pointer(Happened));
let hooks: number[] = [];

const calls: LoopCalls = {
  window: () => window,
  hearInput: (what) => devices.hear(what),
  settle: hearTouches,
  watchWindows(isOn) {
    for (const one of hooks) unhook(one);
    const spans = [
      [EVENT.front, EVENT.menuCloses],
      [EVENT.focus, EVENT.focus],
    ];
    hooks = isOn ? spans.map(([from, to]) => hook(from, to, 0, happened, 0, 0, 0) as number) : [];
  },
  watchClipboard: () => void listenToClipboard(window),
  copy: (text) => writeText(window, text),
  claimKey: (id, held, key) => registerHotKey(window, id, held | NO_REPEAT, key) as boolean,
  releaseKey: (id) => void unregisterHotKey(window, id),
  holdSession() {
    closeInOrder(BEFORE_ALL_OTHERS, 0);
    taken.set(MESSAGE.mayEnd, () => {
      tell("sessionEnd");
      waitForEnd();
    });
    taken.set(MESSAGE.ends, (isCertain) => isCertain && waitForEnd());
  },
  showTray: (look) => tray.show(look),
  hideTray: () => tray.hide(),
  end() {
    application.isOver = true;
    tray.hide();
    endLoop(0);
  },
};

taken.set(MESSAGE.input, (_, input) => devices.take(input));
taken.set(MESSAGE.clipboard, () => tell("clipboard"));
taken.set(MESSAGE.power, (what) => {
  if (Object.values(POWER).includes(what)) tell("sleep", what === POWER.sleeps);
});
taken.set(MESSAGE.hotKey, (id) => {
  letOthersComeForward();
  tell("key", id);
});
const answerAll = () => {
  for (let got = receiveMessageOnPort(port); got; got = receiveMessageOnPort(port))
    port.postMessage(answerTo(calls, got.message as Asked));
};
taken.set(ASKED, answerAll);

const application = { isOver: false };
/** As soon as this returns, the system goes on to the next program: the browser, and then the application itself. */
function waitForEnd(): void {
  const rest = new Int32Array(new SharedArrayBuffer(4));
  for (const begun = performance.now(); !application.isOver && performance.now() - begun < SESSION_WAITS; answerAll())
    Atomics.wait(rest, 0, 0, 50);
}

answerAll();
const message = {};
while ((nextMessage(message, 0, 0, 0) as number) > 0) dispatch(message);
