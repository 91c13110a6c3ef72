/** What text looks like without a part that can't be loaded. */
export const stayPlain = (error: unknown): void =>
  console.warn("[markdown] a part can't be loaded, so its text stays plain", error);
