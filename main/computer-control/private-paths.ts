import { PASSWORD_NAMES } from "#shared/known-secrets.ts";
import { trimEnd } from "#shared/trim-end.ts";

/** Places in which keys, passwords, letters and the like lie. They are compared in lower case, with slashes. */
const FOLDERS = new Set(
  [
    ".ssh .gnupg .aws .azure .kube .docker .codex .claude .cursor .gemini .opencode .password-store .wallet",
    ".bitcoin .ethereum keychains keyrings kwalletd xwechat_files qq wechat weixin xwechat wecom messages",
    // Of clouds, registries, clusters and coins.
    ".oci .aliyun .tccli .terraform.d .chef .vault .gem .cargo .m2 .gradle .composer .electrum .monero .dogecoin",
    ".litecoin .solana .sui .aptos .near-credentials .foundry .step .minikube .rancher .fly .vercel .netlify .railway",
    ".ngrok2 .cloudflared .wrangler .supabase .huggingface .kaggle .snowsql .bluemix .pulumi .argocd .openai .anthropic",
    ".codeium .vnc .filezilla .purple .authy .bitmonero .sparrow .wasabi .expo .dropbox .helm .continue",
    ".config/solana .thunderbird .tor .putty .subversion .electron-cash .zcash .dashcore .lnd .ledger",
  ].flatMap((names) => names.split(" ")),
)
  .add("wechat files")
  .add("tencent files");

/** Browsers, password managers, wallets and letters, by the names that they have in the folders of all systems. */
const PROGRAMS = [
  "google/chrome[^/]*|chromium|bravesoftware|microsoft[ /]edge|vivaldi|opera software|arc|thorium|librewolf|waterfox|mozilla",
  "firefox|thunderbird|google-chrome[^/]*|brave[^/]*|microsoft-edge[^/]*|opera|zen",
  "1password[^/]*|agilebits|bitwarden[^/]*|keepass[^/]*|keepassxc|lastpass|dashlane|enpass|protonpass|proton pass|nordpass|authy[^/]*|keeper[^/]*",
  "bitcoin|ethereum|electrum|exodus|atomic|ledger live|trezor[^/]*|wasabi[^/]*|monero[^/]*|sparrow|daedalus[^/]*|dogecoin|litecoin",
  "signal|telegram desktop|telegramdesktop|whatsapp|slack|discord|com\\.tencent\\.[^/]*",
  "gcloud|gh|glab-cli|hub|doctl|heroku|op|rclone|sops|pulumi|configstore|flyctl|stripe|containers|helm|hcloud|linode-cli|scw|composer|pypoetry|dbeaver[^/]*|filezilla|remmina|solana|kwallet|github-copilot|ngrok|argocd|openai|keybase|nextcloud|hexchat|element|protonmail|com\\.vercel[^/]*",
  "coinbase[^/]*|metamask[^/]*|yandex[^/]*|ungoogled[^/]*|(block/)?goose|atuin|(code|cursor|vscodium|windsurf)[^/]*/user/globalstorage|mremoteng",
  "microsoft/(credentials|protect|vault|crypto|systemcertificates)|gcloud|github cli|postgresql|npm|nuget",
].join("|");
const BELOW = new RegExp(
  `/(${[
    "appdata/(local|roaming)/tencent",
    "appdata/roaming/mozilla",
    "\\.mozilla",
    "library/(keychains|messages|safari)",
    `\\.config/(${PROGRAMS})`,
    `\\.local/share/(${PROGRAMS})`,
    `appdata/(local|locallow|roaming)/(${PROGRAMS})`,
    `library/(application support|preferences)/(${PROGRAMS})`,
    // The same programs as they are packed on newer desktops.
    "\\.var/app/[^/]*(chrom|firefox|brave|edge|vivaldi|opera|thunderbird|password|warden|keepass|signal|telegram|wallet)[^/]*",
    "snap/(chromium|firefox|brave|thunderbird|bitwarden|keepassxc|signal-desktop|telegram-desktop)",
    "\\.cache/huggingface/(token|stored_tokens)",
    "library/(cookies|mail|identityservices)",
    "library/containers/com\\.apple\\.safari",
    // Of the whole system, and of what runs on it.
    "etc/(wireguard|ssl/private|networkmanager/system-connections)",
    "run/(secrets|credentials)",
    "proc/[^/]+/(environ|mem)",
    "library/(group )?containers/[^/]*(tencent|wechat|weixin|qq)[^/]*",
  ].join("|")})(/|$)`,
);
const ENDINGS =
  /\.(1pux|age|agekey|asc|gpg|jks|kdb|kdbx|key|keychain|keychain-db|keystore|keytab|nmconnection|opvault|ovpn|p8|p12|pem|pfx|pgp|ppk|psafe3|rdp|tfstate|tfvars|wallet)$/;
const FILES = new Set(
  [
    "authorized_keys credentials",
    "credentials.json .git-credentials .netrc _netrc .npmrc .pypirc auth.json application_default_credentials.json",
    "cookies key3.db key4.db logins.json ntuser.dat sam security system .env .envrc shadow gshadow",
    ".pgpass pgpass.conf .my.cnf .mylogin.cnf .vault-token .netrc.gpg .yarnrc.yml .yarnrc .dockercfg .boto .s3cfg",
    ".rclone.conf .htpasswd .kubeconfig kubeconfig wallet.dat wallet.json keystore.json secrets.json secrets.yml",
    "secrets.yaml .terraformrc .sentryclirc .smbcredentials .cifs .bash_history .zsh_history .psql_history",
    ".python_history .node_repl_history .mysql_history .rediscli_history consolehost_history.txt .git-credential-cache",
    "hosts.yml service-account.json .fetchmailrc .msmtprc .mbsyncrc .muttrc .claude.json .condarc .gemrc nuget.config",
    ".databrickscfg .passwd-s3fs .xauthority .iceauthority shadow- gshadow- sudoers terraform.tfstate.backup winscp.ini",
    "vault_pass vault_pass.txt .vault_pass ngrok.yml kaggle.json launcher_accounts.json fish_history .irb_history",
    ".sqlite_history .lesshst .viminfo .aider.conf.yml local.settings.json wp-config.php",
    ".wpa_supplicant.conf wpa_supplicant.conf .age-key.txt keys.txt rootkey.csv accesskeys.csv credentials.csv",
    "secrets.toml credentials.toml credentials.yml credentials.yaml fish_variables",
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
    KEPT_LISTS.test(last.slice(-LONGEST_NAME)) ||
    ONE_PASSWORD.test(last.slice(-LONGEST_NAME)) ||
    KEY_FILES.test(last) ||
    OF_ONE_PLACE.test(last)
  );
}

/** Settings for the place where a program runs: they hold what its common ones leave out. */
const OF_ONE_PLACE = /^(?:\.env\.|appsettings\..+\.json$)/;

/** No system has longer ones. */
const LONGEST_NAME = 1024;

/** Lists that people keep for themselves, or that a password manager has written. */
const KEPT_LISTS =
  /^(?:.*[^a-z])?(?:passwords|passwörter|kennwörter|contraseñas|mots de passe|密码|密碼|パスワード|비밀번호|(?:recovery|backup)[ _-]?codes|seed[ _-]?phrase|(?:1password|bitwarden|lastpass|dashlane|keepass)[ _-]export)(?:[^a-z].*)?\.(?:csv|docx?|json|md|numbers|ods|odt|pages|pdf|rtf|txt|xlsx?|zip)$/;

/** "Master password.txt", and not "Password rules.pdf". */
const ONE_PASSWORD = new RegExp(
  `^(?:.*[^a-z])?(?:${PASSWORD_NAMES.join("|")})\\.(?:csv|docx?|numbers|ods|odt|pages|pdf|rtf|txt|xlsx?)$`,
);

/** As the programs that make them call them, with what people add to tell one from the other. */
const KEY_FILES =
  /^(?:id_(?:rsa|dsa|ecdsa|ed25519)(?:[^a-z\d].*)?|client_secret.*\.json|.*-firebase-adminsdk-.*\.json)$/;

const plainPath = (path: string): string => {
  // A Mac writes "ö" as two letters.
  const plain = path.normalize("NFC").toLowerCase().replaceAll("\\", "/");
  return trimEnd(plain, "/") || plain.slice(0, 1);
};
