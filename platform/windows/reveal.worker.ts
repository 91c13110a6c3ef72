/** Shows a file in Explorer, whatever letters its path has. */
import koffi from "koffi";
import { shell32 } from "./libraries.ts";

const ole32 = koffi.load("ole32.dll");
const placeOf = shell32.func("void* __stdcall ILCreateFromPathW(str16 path)");
const show = shell32.func(
  "int __stdcall SHOpenFolderAndSelectItems(void* place, uint32_t many, void* items, uint32_t how)",
);
ole32.func("int __stdcall CoInitializeEx(void* free, uint32_t how)")(null, 2);

const place: unknown = placeOf(process.argv[2] ?? "");
process.exitCode = place && show(place, 0, null, 0) === 0 ? 0 : 1;
