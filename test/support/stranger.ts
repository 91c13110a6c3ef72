import { execFile } from "node:child_process";
import { promisify } from "node:util";

const NOBODY = 65_534;

/** What another account of this computer hears at an address: "refused" or a text. */
export async function strangerHears(address: string): Promise<string> {
  // Only the system's owner can play somebody else.
  if (process.getuid?.() !== 0 || process.platform !== "linux") return "refused";
  const script = `fetch(${JSON.stringify(address)}).then((answer) => answer.text()).then(console.log, () => console.log("refused"))`;
  const { stdout } = await promisify(execFile)("node", ["-e", script], { uid: NOBODY, cwd: "/" });
  return stdout.trim();
}
