import { readFile } from "node:fs/promises";
import { release } from "node:os";

/** The version by which users know their system; elsewhere the kernel's. */
export async function systemVersion(platform: string): Promise<string> {
  if (platform !== "darwin") return release();
  const facts = await readFile("/System/Library/CoreServices/SystemVersion.plist", "utf8").catch(() => "");
  return /<key>ProductVersion<\/key>\s*<string>([^<]+)/.exec(facts)?.[1] ?? release();
}
