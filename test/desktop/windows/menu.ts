/** Runs as a Windows program: a window with a menu, and what its lines tell it when they are chosen by name. */
import koffi from "koffi";
import { chooseMenuLine } from "#platform/windows/menus.ts";
import { onLine, tell } from "./line.ts";

const user32 = koffi.load("user32.dll");
const create = user32.func(
  "intptr_t __stdcall CreateWindowExW(uint32_t extra, str16 kind, str16 title, uint32_t style, int x, int y, int width, int height, intptr_t parent, intptr_t menu, intptr_t module, void* given)",
);
const newMenu = user32.func("intptr_t __stdcall CreateMenu()") as () => number;
const append = user32.func("bool __stdcall AppendMenuW(intptr_t menu, uint32_t how, uintptr_t id, str16 name)");
const take = user32.func(
  "bool __stdcall PeekMessageW(_Out_ uint64_t* message, intptr_t window, uint32_t from, uint32_t to, uint32_t how)",
);

const [GREY, OPENS, COMMAND, REMOVE] = [1, 0x10, 0x111, 1];
const [menu, file, recent] = [newMenu(), newMenu(), newMenu()];
append(recent, 0, 7, "&Letter");
append(file, 0, 5, "Save &as…\tCtrl+S");
append(file, GREY, 6, "&Print");
append(file, OPENS, recent, "&Recent");
append(menu, OPENS, file, "&File");
const window = create(0, "Static", "Menus", 0x10cf0000, 0, 0, 300, 200, 0, menu, 0, null) as number;

onLine((names) => {
  const isDone = chooseMenuLine(window, names as string[]);
  const message = new BigUint64Array(8);
  const hasCome = take(message, window, COMMAND, COMMAND, REMOVE) as boolean;
  tell([isDone, hasCome && Number(message[2])]);
});
