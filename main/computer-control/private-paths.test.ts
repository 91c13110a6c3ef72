import { expect, test } from "vitest";
import { privateComputerPath } from "./private-paths.ts";

test.each([
  ["/home/mia/.ssh/known_hosts", true],
  ["/home/mia/.ssh.txt", false],
  ["/home/mia/Documents/taxes.pdf", false],
  [String.raw`C:\Users\Mia\AppData\Local\Google\Chrome\User Data\x`, true],
  ["/Users/mia/Library/Application Support/com.tencent.xin/a", true],
  ["/Users/mia/Library/Group Containers/5A4RE.WeChat/b", true],
  ["/Users/mia/Library/Application Support/Notes/b", false],
  ["/srv/site/.env.local", true],
  ["/srv/site/environment", false],
  ["/srv/site/server.PEM", true],
  ...[
    "/home/mia/.config/gh/hosts.yml",
    "/home/mia/.local/share/keyrings/login.keyring",
    "/home/mia/.pgpass",
    "/home/mia/.vault-token",
    "/home/mia/.electrum/wallets/default_wallet",
    "/home/mia/.config/Bitwarden/data.json",
    "/home/mia/.config/BraveSoftware/Brave-Browser/Default/History",
    "/home/mia/.cargo/credentials.toml",
    "/home/mia/.my.cnf",
    "/home/mia/.config/rclone/rclone.conf",
    "/home/mia/.var/app/org.mozilla.firefox/x",
    "/home/mia/snap/firefox/common/x",
    "/home/mia/.thunderbird/a.default/x",
    "/home/mia/.m2/settings.xml",
    "/Users/mia/Library/Application Support/Exodus/exodus.wallet/seed.seco",
    "/Users/mia/Library/Application Support/1Password/Data/x",
    "/Users/mia/Library/Cookies/Cookies.binarycookies",
    String.raw`C:\Users\Mia\AppData\Roaming\Microsoft\Protect\S-1\x`,
    String.raw`C:\Users\Mia\AppData\Roaming\GitHub CLI\hosts.yml`,
    String.raw`C:\Users\Mia\AppData\Local\Vivaldi\User Data\x`,
    String.raw`C:\Users\Mia\AppData\Roaming\postgresql\pgpass.conf`,
  ].map((path): [string, boolean] => [path, true]),
  ["/home/mia/Projects/slack/readme.md", false],
  ["/home/mia/Music/Opera/aida.flac", false],
  ["/data/own/roots.json", true],
  ["/data/owner/roots.json", false],
])("%s is private: %s", (path, expected) => {
  expect(privateComputerPath(path, "/data/own")).toBe(expected);
});
