/** Hears whenever the user leaves this page or comes back to it. The result ends it. */
export function onReturn(hear: () => void): () => void {
  document.addEventListener("visibilitychange", hear);
  window.addEventListener("focus", hear);
  return () => {
    document.removeEventListener("visibilitychange", hear);
    window.removeEventListener("focus", hear);
  };
}
