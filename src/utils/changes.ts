/**
 * Counts what was changed here, so that no answer undoes a change that it doesn't know of yet.
 *
 *   await client.updateAlbum(id, { title });
 *   changes.made();
 *   …
 *   const albums = await changes.ask(() => client.listAlbums(), isWanted);
 */
export class Changes {
  #count = 0;

  /** The other side has taken one. */
  made(): void {
    this.#count++;
  }

  /** Asks again as long as something has changed since. Undefined once nobody wants the answer any more. */
  async ask<Answer extends object>(read: () => Promise<Answer>, isWanted: () => boolean): Promise<Answer | undefined> {
    for (;;) {
      const known = this.#count;
      const answer = await read();
      if (!isWanted()) return undefined;
      if (known === this.#count) return answer;
    }
  }
}
