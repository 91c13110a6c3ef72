/** Says which process started which other: two numbers in each line. */
import koffi from "koffi";
import { kernel32 } from "./libraries.ts";

const Entry = koffi.struct("MorvaneProcess", {
  size: "uint32_t",
  uses: "uint32_t",
  pid: "uint32_t",
  heap: "uintptr_t",
  module: "uint32_t",
  threads: "uint32_t",
  parent: "uint32_t",
  priority: "int32_t",
  flags: "uint32_t",
  program: koffi.array("char16_t", 260, "String"),
});
const snapshot = kernel32.func("intptr_t __stdcall CreateToolhelp32Snapshot(uint32_t what, uint32_t process)");
const first = kernel32.func("bool __stdcall Process32FirstW(intptr_t list, _Inout_ MorvaneProcess* entry)");
const next = kernel32.func("bool __stdcall Process32NextW(intptr_t list, _Inout_ MorvaneProcess* entry)");
const PROCESSES = 2;

const empty = { uses: 0, pid: 0, heap: 0, module: 0, threads: 0, parent: 0, priority: 0, flags: 0, program: "" };
const entry = { size: koffi.sizeof(Entry), ...empty };
const list = snapshot(PROCESSES, 0) as number;
const rows: string[] = [];
for (let isThere = first(list, entry) as boolean; isThere; isThere = next(list, entry) as boolean)
  rows.push(`${entry.pid} ${entry.parent}\n`);
process.stdout.write(rows.join(""));
