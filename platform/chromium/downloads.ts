import { Listeners } from "#shared/listeners.ts";
import { BoundedMap } from "#shared/bounded-map.ts";
import type { Download, Downloads } from "../services.ts";
import type { Parameters } from "./protocol.ts";

type Begins = { guid: string; url: string; suggestedFilename: string };
type Progress = {
  guid: string;
  state: "inProgress" | "completed" | "canceled";
  totalBytes: number;
  receivedBytes: number;
  filePath?: string;
};
const states = { inProgress: "running", completed: "done", canceled: "cancelled" } as const;

/** Files that pages save by themselves. */
export class PageDownloads implements Downloads {
  readonly #listeners = new Listeners<[download: Download]>();
  readonly #names = new BoundedMap<string, string>();
  readonly #own: string;

  /** `own` is the address with which the shell asks for a place to save. */
  constructor(own: string) {
    this.#own = own;
  }

  on(listener: (download: Download) => void) {
    return this.#listeners.add(listener);
  }

  happened(method: string, params: Parameters): void {
    if (method === "Browser.downloadWillBegin") {
      const { guid, url, suggestedFilename } = params as Begins;
      if (url !== this.#own) this.#names.set(guid, suggestedFilename);
    } else if (method === "Browser.downloadProgress") {
      const { guid, state, totalBytes, receivedBytes, filePath } = params as Progress;
      const name = this.#names.get(guid);
      if (name === undefined) return;
      const download: Download = {
        id: guid,
        name,
        state: states[state],
        received: receivedBytes,
        total: totalBytes || undefined,
        path: state === "completed" ? filePath : undefined,
      };
      this.#listeners.tell(download);
    }
  }
}
