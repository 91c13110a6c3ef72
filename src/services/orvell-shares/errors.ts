import { t } from "#src/i18n/orvellShare.ts";
import { isApiError } from "../account/index.ts";

const KINDS = {
  PACKAGE_NOT_FOUND: "notFound",
  FORBIDDEN: "forbidden",
  REGION_MISMATCH: "regionMismatch",
  TAKEN_DOWN: "takenDown",
  SECURITY_HOLD: "securityHold",
} as const;
type Word = (typeof KINDS)[keyof typeof KINDS];

export type OrvellShareError = {
  kind: Word | "unknown";
  title: string;
  message: string;
  /** Nothing of the template may be shown. */
  fatal: boolean;
};

const known = (kind: Word): OrvellShareError => ({
  kind,
  title: t(`orvellShare:error.${kind}.title`),
  message: t(`orvellShare:error.${kind}.message`),
  fatal: kind !== "forbidden",
});

/** Why a template can't be shown. */
export function classifyOrvellShareError(error: unknown): OrvellShareError {
  const unknown = (message: string): OrvellShareError => ({
    kind: "unknown",
    title: t("orvellShare:error.fallback.title"),
    message,
    fatal: false,
  });
  if (isApiError(error)) {
    const { code, error: word, status, message } = error.data ?? {};
    const kind = KINDS[String(code ?? word ?? status).toUpperCase() as keyof typeof KINDS];
    if (kind) return known(kind);
    if (error.status === 404) return known("notFound");
    const said = typeof message === "string" ? message : "";
    if (error.status === 403) return { ...known("forbidden"), ...(said && { message: said }) };
    if (said) return unknown(said);
  }
  return unknown(t("orvellShare:error.fallback.unknownError"));
}
