import { useCallback, useEffect, useRef } from "react";

type Feedback = {
  signal: AbortSignal;
  /** Whether a failure still concerns the user. */
  feedbackIsCurrent: () => boolean;
  feedbackRetry: () => void;
};
type Loader = (feedback: Feedback) => Promise<boolean>;
type Owner = { scopeKey: string; request: AbortController | undefined };

/**
 * The latest load of what is on screen. Only it may tell the user of its failure; it ends when another one begins or
 * something else is shown.
 */
export function useHistoryLoadFeedback(scopeKey: string, enabled = true) {
  const current = useRef<Owner>(null);
  useEffect(() => {
    if (!enabled) return;
    const owner: Owner = { scopeKey, request: undefined };
    current.current = owner;
    return () => {
      if (current.current === owner) current.current = null;
      owner.request?.abort();
    };
  }, [scopeKey, enabled]);

  return useCallback(async function loadWithFeedback(
    loader: Loader,
    signal?: AbortSignal,
    retry?: () => void,
  ): Promise<boolean> {
    const owner = current.current;
    if (!owner || signal?.aborted) return false;
    owner.request?.abort();
    const request = new AbortController();
    owner.request = request;
    const isCurrent = () => current.current === owner && owner.request === request;
    const abort = () => request.abort();
    signal?.addEventListener("abort", abort, { once: true });
    try {
      return await loader({
        signal: request.signal,
        feedbackIsCurrent: isCurrent,
        feedbackRetry: () => {
          if (!isCurrent()) return;
          if (!retry) return void loadWithFeedback(loader);
          owner.request = undefined;
          request.abort();
          retry();
        },
      });
    } finally {
      signal?.removeEventListener("abort", abort);
    }
  }, []);
}
