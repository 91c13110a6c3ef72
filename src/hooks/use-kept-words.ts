import { useEffect, useEffectEvent, useState } from "react";
import { type Reader, readJson } from "#shared/readers.ts";
import { useAuthStore } from "#src/stores/auth/index.ts";
import { KeptText } from "#src/stores/chat/drafts/kept-text.ts";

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
    const end = useAuthStore.subscribe(({ sessionExpired }, before) => {
      const written = sessionExpired && !before.sessionExpired ? onEnd() : undefined;
      if (written !== undefined) kept.write(JSON.stringify(written));
    });
    return () => {
      end();
      // Who has signed in again elsewhere went on here, and has closed the form since.
      kept.write("");
    };
  }, [kept]);
}
