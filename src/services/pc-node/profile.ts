import { browserHostPartitionName } from "#shared/pc-node.ts";

/** The same for host and pages: whose rights and cookies agents have here. */
export async function browserHostPartition(ownerId: string): Promise<string> {
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(ownerId));
  return browserHostPartitionName(
    [...new Uint8Array(digest)].map((byte) => byte.toString(16).padStart(2, "0")).join(""),
  );
}

type Configure = (profile: { partition: string | null }) => Promise<boolean>;

/** Tells the host whose profile this page uses, one change after the other. */
export class ProfileConfiguration {
  readonly #configure: () => Configure | undefined;
  #current: { scope: string | undefined; partition: Promise<string | null> } | undefined;
  #applied: string | null = null;

  constructor(configure: () => Configure | undefined) {
    this.#configure = configure;
  }

  /** The account's partition, once the host has taken it; null for nobody. */
  of(scope: string | undefined): Promise<string | null> {
    if (this.#current && this.#current.scope === scope) return this.#current.partition;
    const before = this.#current?.partition;
    const partition = (async () => {
      await before?.catch(() => {});
      return this.#apply(scope === undefined ? null : await browserHostPartition(scope));
    })();
    const mine = { scope, partition };
    this.#current = mine;
    partition.catch(() => {
      if (this.#current === mine) this.#current = undefined;
    });
    return partition;
  }

  async #apply(partition: string | null): Promise<string | null> {
    const configure = this.#configure();
    if (!configure) return partition;
    if (this.#applied !== null && partition !== null && this.#applied !== partition) {
      if (!(await configure({ partition: null }))) throw new Error("browser host profile revocation was rejected");
      this.#applied = null;
    }
    if (!(await configure({ partition }))) throw new Error("browser host profile configuration was rejected");
    this.#applied = partition;
    return partition;
  }
}
