/** Runs as a Windows program: a window with two fields, one of them for a password, and a button. */
import koffi from "koffi";

const user32 = koffi.load("user32.dll");
const Procedure = koffi.proto("intptr_t __stdcall SignIn(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)");
koffi.struct("SignInClass", {
  style: "uint32_t",
  procedure: koffi.pointer(Procedure),
  extra: "int",
  more: "int",
  module: "intptr_t",
  icon: "intptr_t",
  cursor: "intptr_t",
  background: "intptr_t",
  menu: "str16",
  name: "str16",
});
koffi.struct("SignInMessage", { all: koffi.array("uint64_t", 8) });
const usual = user32.func(
  "intptr_t __stdcall DefWindowProcW(intptr_t window, uint32_t message, uintptr_t w, intptr_t l)",
);
const create = user32.func(
  "intptr_t __stdcall CreateWindowExW(uint32_t extra, str16 kind, str16 title, uint32_t style, int x, int y, int width, int height, intptr_t parent, intptr_t id, intptr_t module, void* given)",
);
const setTitle = user32.func("bool __stdcall SetWindowTextW(intptr_t window, str16 title)");
const next = user32.func(
  "int __stdcall GetMessageW(_Out_ SignInMessage* message, intptr_t window, uint32_t from, uint32_t to)",
);
const translate = user32.func("bool __stdcall TranslateMessage(SignInMessage* message)");
const dispatch = user32.func("intptr_t __stdcall DispatchMessageW(SignInMessage* message)");
const register = user32.func("uint16_t __stdcall RegisterClassW(SignInClass* what)");

const COMMAND = 0x111;
const BUTTON = 3;
const procedure = koffi.register((window: number, message: number, w: number, l: number): unknown => {
  if (message === COMMAND && w === BUTTON) setTitle(window, "Signed in");
  return usual(window, message, w, l);
}, koffi.pointer(Procedure));
const none = { style: 0, extra: 0, more: 0, module: 0, icon: 0, cursor: 0, background: 6, menu: null };
register({ ...none, procedure, name: "SignIn" });

const [WINDOW, CHILD, BORDER, HIDES_INPUT] = [0x10cf0000, 0x50010000, 0x800000, 0x20];
const window = create(0, "SignIn", "Sign in", WINDOW, 400, 300, 400, 260, 0, 0, 0, null) as number;
const add = (kind: string, text: string, style: number, y: number, id: number) =>
  create(0, kind, text, CHILD | style, 20, y, 300, 30, window, id, 0, null);
add("Static", "Welcome back", 0, 10, 0);
add("Edit", "ann", BORDER, 50, 1);
add("Edit", "correcthorse", BORDER | HIDES_INPUT, 90, 2);
add("Button", "Go on", 0, 130, BUTTON);

const message = {};
while ((next(message, 0, 0, 0) as number) > 0) {
  translate(message);
  dispatch(message);
}
