/** The browser has taken the file over by then. */
const LINK_LIFE_MS = 60_000;

/** Has the browser save what lies at an address of this page's own origin. */
export function offerAddress(address: string, name: string): void {
  const link = document.createElement("a");
  link.href = address;
  link.download = name;
  document.body.append(link);
  link.click();
  link.remove();
}

/** Offers the browser a file that the page has made. False when it couldn't begin. */
export function offerDownload(file: Blob, name: string): boolean {
  const address = URL.createObjectURL(file);
  try {
    offerAddress(address, name);
    setTimeout(() => URL.revokeObjectURL(address), LINK_LIFE_MS);
    return true;
  } catch (error) {
    console.warn("[page] a download couldn't begin:", error);
    URL.revokeObjectURL(address);
    return false;
  }
}
