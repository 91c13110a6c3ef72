import { fromBase64Url } from "#shared/base64.ts";
import { filledText, readJson, record } from "#shared/readers.ts";

const claims = record({ sub: filledText() });

/** Whom a token names. The signature isn't checked: the answer only tells whose local data is whose. */
export function jwtSubject(token: string | undefined): string | undefined {
  const [, body] = token?.split(".") ?? [];
  const bytes = body && fromBase64Url(body);
  return bytes ? readJson(new TextDecoder().decode(bytes), claims)?.sub.trim() : undefined;
}
