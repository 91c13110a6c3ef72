import { trimEnd } from "#shared/trim-end.ts";

/** Places in which keys, passwords, letters and the like lie. They are compared in lower case, with slashes. */
const FOLDERS = new Set(
  [
    ".ssh .gnupg .aws .azure .kube .docker .codex .claude .cursor .gemini .opencode .password-store .wallet",
    ".bitcoin .ethereum keychains xwechat_files qq wechat weixin xwechat wecom messages",
  ].flatMap((names) => names.split(" ")),
)
  .add("wechat files")
  .add("tencent files");

const APPLICATION_SUPPORT = "(google/chrome|chromium|firefox|bravesoftware|microsoft edge|com\\.tencent\\.[^/]*)";
const BELOW = new RegExp(
  `/(${[
    "appdata/(local|roaming)/tencent",
    "appdata/roaming/mozilla",
    "\\.mozilla",
    "library/(keychains|messages|safari)",
    "\\.config/(gcloud|google-chrome|chromium|brave|microsoft-edge)",
    "appdata/local/(google/chrome|microsoft/edge|bravesoftware|chromium)",
    `library/application support/${APPLICATION_SUPPORT}`,
    "library/(group )?containers/[^/]*(tencent|wechat|weixin|qq)[^/]*",
  ].join("|")})(/|$)`,
);
const ENDINGS = /\.(key|pem|p12|pfx|kdbx|keychain|keychain-db|wallet)$/;
const FILES = new Set(
  [
    "id_rsa id_ed25519 id_ecdsa id_dsa id_rsa.pub id_ed25519.pub id_ecdsa.pub id_dsa.pub authorized_keys credentials",
    "credentials.json .git-credentials .netrc _netrc .npmrc .pypirc auth.json application_default_credentials.json",
    "cookies key3.db key4.db logins.json ntuser.dat sam security system .env",
  ].flatMap((names) => names.split(" ")),
)
  .add("login data")
  .add("local state");

/** Whether only the user's own word may open this path. `controlRoot` holds what this application knows of rights. */
export function privateComputerPath(path: string, controlRoot?: string): boolean {
  const plain = plainPath(path);
  const root = controlRoot === undefined ? undefined : plainPath(controlRoot);
  if (root !== undefined && (plain === root || plain.startsWith(`${root}/`))) return true;
  const segments = plain.split("/");
  const last = segments.at(-1) ?? "";
  return (
    segments.some((segment) => FOLDERS.has(segment)) ||
    BELOW.test(plain) ||
    ENDINGS.test(last) ||
    FILES.has(last) ||
    last.startsWith(".env.")
  );
}

const plainPath = (path: string): string => {
  const plain = path.toLowerCase().replaceAll("\\", "/");
  return trimEnd(plain, "/") || plain.slice(0, 1);
};
