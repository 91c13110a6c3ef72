import { isExternalAddress } from "#shared/external-addresses.ts";

const RULES =
  "default-src 'none'; img-src data: blob:; style-src 'unsafe-inline'; font-src data: blob:; form-action 'none'; base-uri 'none'";

/** The page that a text document is drawn into. Its paper stays white, and has a usual size where the document names none. */
export const PAPER_PAGE = `<!doctype html><html><head><meta http-equiv="Content-Security-Policy" content="${RULES}"><style>
html,body{height:100%;margin:0;background:transparent}
main{height:100%;overflow:auto;scrollbar-gutter:stable;box-sizing:border-box;outline:none;scrollbar-width:thin;scrollbar-color:rgb(121 130 134/.5) transparent}
main>div{width:max-content;min-width:100%}
.word-wrapper{background:transparent!important;padding:12px 24px!important;align-items:center!important}
.word-wrapper>section.word{width:21cm;min-height:29.7cm;padding:2.54cm;margin-bottom:24px!important;box-shadow:0 0 0 1px rgb(26 34 37/.09)!important;overflow:hidden}
[data-on-sheet] .word-wrapper>section.word{box-shadow:none!important}
main a:is([data-address],[data-place]){color:#0a5f75!important;text-decoration:underline!important;cursor:pointer}
</style></head><body><main tabindex="0"><div></div></main></body></html>`;

/** A sheet is made smaller where there is too little room for it, never larger. */
export function fitPaper(desk: HTMLElement, paper: HTMLElement): () => void {
  const fit = () => {
    const widest = Math.max(
      0,
      ...[...paper.querySelectorAll<HTMLElement>("section.word")].map((sheet) => sheet.offsetWidth),
    );
    if (widest) paper.style.zoom = String(Math.min(1, desk.clientWidth / (widest + 48)));
  };
  const resized = new ResizeObserver(fit);
  resized.observe(desk);
  const drawn = new MutationObserver(fit);
  drawn.observe(paper, { childList: true });
  return () => {
    resized.disconnect();
    drawn.disconnect();
  };
}

/** Takes the addresses out of the links, so that the frame can't go anywhere. A click opens those that may be opened. */
export function holdLinks(paper: HTMLElement): void {
  for (const link of paper.querySelectorAll("a")) {
    const address = link.getAttribute("href") ?? "";
    link.removeAttribute("href");
    link.removeAttribute("target");
    if (address.startsWith("#") && address.length > 1) link.dataset["place"] = address.slice(1);
    else if (isExternalAddress(address)) link.dataset["address"] = address;
    else continue;
    link.setAttribute("role", "link");
    link.tabIndex = 0;
    if (link.dataset["address"]) link.title = address;
  }
  const follow = (event: Event) => {
    // The frame's events aren't of this page's classes.
    if (event.type === "keydown" && (event as KeyboardEvent).key !== "Enter") return;
    const link = (event.target as Element | null)?.closest?.<HTMLElement>("a");
    const { address, place } = link?.dataset ?? {};
    if (address) window.open(address, "_blank", "noopener,noreferrer");
    else if (place) paper.ownerDocument.getElementById(place)?.scrollIntoView();
  };
  paper.addEventListener("click", follow);
  paper.addEventListener("keydown", follow);
}

/** Keys that are pressed within the frame are keys of the preview around it. */
export function forwardKeys(page: Document, frame: HTMLIFrameElement): void {
  page.addEventListener("keydown", (event) => {
    const { key, code, keyCode, ctrlKey, metaKey, altKey, shiftKey, isComposing } = event;
    const forwarded = new KeyboardEvent("keydown", {
      key,
      code,
      keyCode,
      ctrlKey,
      metaKey,
      altKey,
      shiftKey,
      isComposing,
      bubbles: true,
      cancelable: true,
    });
    if (!frame.dispatchEvent(forwarded)) event.preventDefault();
  });
}
