import { plainTyped } from "./plain-typed.ts";

const digitsOf = (typed: string) => plainTyped(typed).replace(/[\s\p{Pd}().]/gu, "");

const cnMobile = /^(?:(?:\+|00)?86)?(1[3-9]\d{9})$/;

/** Whether it is a mobile number of mainland China. */
export const isCnPhone = (typed: string): boolean => cnMobile.test(digitsOf(typed));

/** The number as accounts know it, with its country code. What isn't a mobile number stays as it was typed. */
export function normalizeCnPhone(typed: string): string {
  const national = cnMobile.exec(digitsOf(typed))?.[1];
  return national ? `86${national}` : typed.trim();
}

/** The number as people write it: 138 0013 8000. */
export function formatCnPhone(typed: string): string {
  const national = cnMobile.exec(digitsOf(typed))?.[1];
  return national?.replace(/^(\d{3})(\d{4})(\d{4})$/, "$1 $2 $3") ?? typed.trim();
}

/** Chinese and Japanese keyboards type ＠ and 。 where an address has @ and a dot. */
const addressOf = (typed: string) => plainTyped(typed).replaceAll("。", ".");

export const isEmail = (typed: string): boolean => /^[^\s@]+@[^\s@][^\s@.]*\.[^\s@]+$/.test(addressOf(typed));

export const normalizeEmail = (typed: string): string => addressOf(typed).toLowerCase();

export const CODE_LENGTH = 6;

/** The digits of a code that was typed or pasted with whatever stood around them, such as "valid for 10 minutes". */
export function normalizeVerificationCode(text: string): string {
  const typed = plainTyped(text);
  return /(?<!\d)\d{6}(?!\d)/.exec(typed)?.[0] ?? typed.replace(/\D/g, "");
}

export const BACKUP_CODE_LENGTH = 10;

/** A code that stands in for an authenticator's: letters and digits, whatever stood around them. */
export const normalizeBackupCode = (text: string): string =>
  plainTyped(text)
    .replace(/[^a-z\d]/gi, "")
    .toUpperCase()
    .slice(0, BACKUP_CODE_LENGTH);
