import type { StoreTarget } from "#shared/agent-bundles.ts";

export type StoreRules = {
  /** Any address below this domain, unless exact hosts are given. */
  objectStore: string;
  uploadHostAllowlist?: readonly string[];
  /** For a store on this very computer. */
  allowInsecureLoopbackUpload?: boolean;
};

/** Where an encrypted bundle may go. Throws before anything leaves. */
export function storeAddress({ url, method }: StoreTarget["upload"], rules: StoreRules): string {
  const { protocol, hostname, href } = new URL(url);
  const isLoopback = protocol === "http:" && /^(localhost|127(\.\d+){3})$/.test(hostname);
  if (!(isLoopback && rules.allowInsecureLoopbackUpload)) {
    if (protocol !== "https:") throw new Error("upload URL must be https");
    const { uploadHostAllowlist: exact, objectStore } = rules;
    const isStore = exact?.length ? exact.includes(hostname) : hostname.endsWith(`.${objectStore}`);
    if (!isStore) throw new Error(`upload URL host not allowed: ${hostname}`);
  }
  if ((method || "PUT").toUpperCase() !== "PUT") throw new Error("upload method must be PUT");
  return href;
}
