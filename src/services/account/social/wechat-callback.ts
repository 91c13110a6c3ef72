export const CALLBACK_MESSAGE = "morvane:wechat-callback";

/** Whether this page is the one that WeChat has called. */
export const isWechatCallback = (search = location.search): boolean => {
  const query = new URLSearchParams(search);
  return window.opener !== null && query.has("state") && (query.has("code") || query.has("error"));
};

/** Hands the address of this page to the window that opened it. The code stays in no history. */
export function reportWechatCallback(): void {
  const url = location.origin + location.pathname + location.search;
  history.replaceState(null, "", location.pathname);
  (window.opener as Window | null)?.postMessage({ type: CALLBACK_MESSAGE, url }, location.origin);
}
