import { useEffect, useEffectEvent, useState } from "react";
import { type Reader, readJson } from "#shared/readers.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { KeptText } from "#src/stores/chat/drafts/kept-text.ts";
import { tokenStorage } from "#src/utils/session/index.ts";

/** What stood in the form of this name when the session ended, for the form to begin with. */
export const wordsLeftIn = <Words>(form: string, reader: Reader<Words>): Words | undefined =>
  readJson(new KeptText(form).text, reader);

/**
 * A session that ends by itself takes the page along: with the next sign-in everything begins anew. What stands in a form
 * then is kept until the form is opened again. `words` answers nothing where nothing was written, and never a secret.
 */
export function useKeptWords(form: string, words: () => unknown): void {
  const [kept] = useState(() => new KeptText(form));
  const onEnd = useEffectEvent(words);
  useEffect(() => {
    // They stand in the form by now.
    kept.write("");
    let last: { words: unknown } | undefined;
    const end = useAuthStore.subscribe(({ sessionExpired }, before) => {
      if (!sessionExpired || before.sessionExpired) return;
      const written = last ? last.words : onEnd();
      if (last) end();
      if (written !== undefined) kept.write(JSON.stringify(written));
    });
    return () => {
      const { isLoggedIn, sessionExpired } = useAuthStore.getState();
      // The workspace is drawn anew as soon as its session is gone, a moment before that is known to have expired.
      if (isLoggedIn && !sessionExpired && !tokenStorage.hasSession()) {
        last = { words: onEnd() };
        return;
      }
      end();
      // Who has signed in again elsewhere went on here, and has closed the form since.
      if (!sessionExpired) kept.write("");
    };
  }, [kept]);
}
