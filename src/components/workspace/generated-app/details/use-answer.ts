import { useEffect, useEffectEvent, useState } from "react";
import { ownLife } from "#src/utils/session/index.ts";

type Answer<Value> = { value?: Value; hasFailed?: boolean };

/** What belongs to this key and to no other. An answer that comes after the next question is dropped. Without a key nothing is asked. */
export function useAnswer<Value>(key: string | undefined, load: () => Promise<Value>): Answer<Value> {
  const [answer, setAnswer] = useState<Answer<Value> & { key: string }>();
  const onAsked = useEffectEvent((asked: string, isOver: () => boolean) =>
    load().then(
      (value) => isOver() || setAnswer({ key: asked, value }),
      (error: unknown) => {
        console.warn("[generated-app] the device didn't show a part of an app:", error);
        return isOver() || setAnswer({ key: asked, hasFailed: true });
      },
    ),
  );
  useEffect(() => {
    if (key === undefined) return undefined;
    const { isOver, end } = ownLife();
    void onAsked(key, isOver);
    return end;
  }, [key]);
  return answer !== undefined && answer.key === key ? answer : {};
}
