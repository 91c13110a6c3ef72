/** What the server of the pages tells them in a plain browser, where no host can; as `meta` elements of the start page. */
export const servedSetting = (name: string): string | undefined =>
  document.querySelector<HTMLMetaElement>(`meta[name="${name}"]`)?.content;
