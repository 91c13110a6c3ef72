import { count, flag, isRecord } from "../readers.ts";

/** What never enters the journal: programs, and windows whose title holds a term. */
export type Exclusions = {
  /** Both lists; for clients that know only one switch. */
  enabled?: boolean;
  processesEnabled?: boolean;
  titleTermsEnabled?: boolean;
  processes: string[];
  titleTerms: string[];
  /** Orders the versions of several computers; 0 when it was never changed. */
  updatedAt: number;
};
export type ExclusionType = "process" | "title";

export const EMPTY_EXCLUSIONS: Readonly<Exclusions> = { processes: [], titleTerms: [], updatedAt: 0 };

/** Programs that keep passwords and keys, and those that ask for them or lock the screen. */
export const BUILT_IN_EXCLUDED_PROCESSES: readonly string[] = [
  "1password",
  "authy",
  "bitwarden",
  "dashlane",
  "enpass",
  "gcr-prompter",
  "gnome-screensaver",
  "i3lock",
  "keeper password manager",
  "keepass",
  "keychain access",
  "kwallet",
  "lastpass",
  "lockapp",
  "loginwindow",
  "logonui",
  "nordpass",
  "pinentry",
  "polkit",
  "proton pass",
  "roboform",
  "seahorse",
  "securityagent",
  "ssh-askpass",
  "swaylock",
  "xscreensaver",
];

/** How browsers name their private windows, and how windows that ask for a secret are titled. */
export const BUILT_IN_EXCLUDED_TITLE_TERMS: readonly string[] = [
  "(incognito)",
  "(inkognito)",
  "(inprivate)",
  "inprivate]",
  "[inprivate",
  "(private)",
  "(private browsing)",
  "(privat)",
  "(navigation privée)",
  "(incógnito)",
  "(in incognito)",
  "(incognito mode)",
  "private browsing",
  "private window",
  "privater modus",
  "privates fenster",
  "navigation privée",
  "navegación privada",
  // Safari's.
  "privates surfen",
  "navigazione privata",
  "navegação privada",
  "プライベートブラウズ",
  "개인정보 보호 브라우징",
  "私密瀏覽",
  "частный доступ",
  "隐身模式",
  "无痕模式",
  "無痕模式",
  "无痕浏览",
  "無痕瀏覽",
  "隐私浏览",
  "隱私瀏覽",
  "隐私窗口",
  "プライベートブラウジング",
  "シークレット モード",
  "シークレットモード",
  "시크릿 모드",
  "(시크릿)",
  "(режим инкогнито)",
  "(инкогнито)",
  "приватный просмотр",
];

/**
 * One spelling for each program: its name, without the folder and without the ending of a Windows program. On Macs some
 * names begin with an invisible sign, as WhatsApp's, or have "ü" as two letters.
 */
export const normalizeApp = (app: string): string =>
  app
    .normalize("NFC")
    .replace(/\p{Cf}/gu, "")
    .trim()
    .toLowerCase();

const textsOf = (values: unknown): string[] =>
  (Array.isArray(values) ? values : []).flatMap((value: unknown) =>
    typeof value === "string" && value.trim() ? [value.trim()] : [],
  );

export const normalizeProcessList = (values: unknown): string[] =>
  [...new Set(textsOf(values).map(normalizeApp).filter(Boolean))].sort();

export function normalizeTitleTermList(values: unknown): string[] {
  const terms = new Map<string, string>();
  for (const term of textsOf(values)) if (!terms.has(term.toLowerCase())) terms.set(term.toLowerCase(), term);
  return [...terms].sort(([one], [other]) => (one < other ? -1 : 1)).map(([, term]) => term);
}

export function normalizeExclusions(value: unknown): Exclusions {
  const stored = isRecord(value) ? value : {};
  const switches = (["enabled", "processesEnabled", "titleTermsEnabled"] as const).flatMap((name) => {
    const set = flag(stored[name]);
    return set === undefined ? [] : [[name, set] as const];
  });
  return {
    ...Object.fromEntries(switches),
    processes: normalizeProcessList(stored["processes"]),
    titleTerms: normalizeTitleTermList(stored["titleTerms"]),
    updatedAt: count(stored["updatedAt"]) ?? 0,
  };
}

/** Later than the version before, also when that one comes from a computer whose clock is ahead. */
const nextVersion = ({ updatedAt }: Exclusions, now: number) => Math.max(now, updatedAt + 1);

/** Adds or removes one entry. */
export function applyExclusionRule(
  current: Exclusions,
  type: ExclusionType,
  action: "add" | "remove",
  value: string,
  now = Date.now(),
): Exclusions {
  const entry = value.trim();
  if (!entry) return current;
  const isIt = (other: string) => plainTitle(other) === plainTitle(entry);
  const changed = (list: string[]) => (action === "add" ? [...list, entry] : list.filter((other) => !isIt(other)));
  return {
    ...current,
    ...(type === "process"
      ? { processes: normalizeProcessList(changed(current.processes)) }
      : { titleTerms: normalizeTitleTermList(changed(current.titleTerms)) }),
    updatedAt: nextVersion(current, now),
  };
}

export const exclusionGroupIsOn = (type: ExclusionType, lists: Exclusions): boolean =>
  (type === "process" ? lists.processesEnabled : lists.titleTermsEnabled) ?? lists.enabled ?? true;

/** Switches one group or, without a type, both. Every entry stays. */
export function switchExclusions(
  current: Exclusions,
  enabled: boolean,
  type?: ExclusionType,
  now = Date.now(),
): Exclusions {
  const processesEnabled = type === "title" ? exclusionGroupIsOn("process", current) : enabled;
  const titleTermsEnabled = type === "process" ? exclusionGroupIsOn("title", current) : enabled;
  return {
    ...current,
    processesEnabled,
    titleTermsEnabled,
    enabled: processesEnabled || titleTermsEnabled,
    updatedAt: nextVersion(current, now),
  };
}

/** Titles say the same word in several ways: Macs take letters apart, and Edge hides a sign in its own name. */
const plainTitle = (text: string) =>
  text
    .normalize("NFKC")
    .replace(/\p{Cf}/gu, "")
    .replace(/\s+/g, " ")
    .toLowerCase()
    .trim();

/** Whether the journal may have an event of this program and window. The lists of the application hold always. */
export function shouldRecordEvent(app: string, title: string, lists: Exclusions): boolean {
  const [program, shown] = [normalizeApp(app), plainTitle(title)];
  const processes = exclusionGroupIsOn("process", lists) ? lists.processes : [];
  const terms = exclusionGroupIsOn("title", lists) ? lists.titleTerms : [];
  return (
    ![...BUILT_IN_EXCLUDED_PROCESSES, ...processes].some((entry) => program.includes(entry.toLowerCase())) &&
    ![...BUILT_IN_EXCLUDED_TITLE_TERMS, ...terms].some((term) => {
      const wanted = plainTitle(term);
      return wanted && shown.includes(wanted);
    })
  );
}
