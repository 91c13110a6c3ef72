type Lease = { epoch: number; count: number; retiring: boolean };

/** Who uses a tunnel keeps it open: it closes when the last one has let go. */
export class TunnelLeases {
  readonly #leases = new Map<number, Lease>();
  readonly #epoch: () => number;
  readonly #close: (port: number) => void;

  constructor(epoch: () => number, close: (port: number) => void) {
    this.#epoch = epoch;
    this.#close = close;
  }

  acquirePort(port: number): () => void {
    const epoch = this.#epoch();
    let lease = this.#leases.get(port);
    if (lease?.epoch !== epoch) this.#leases.set(port, (lease = { epoch, count: 0, retiring: false }));
    const held = lease;
    held.count += 1;
    let released = false;
    return () => {
      if (released || this.#leases.get(port) !== held) return;
      released = true;
      held.count -= 1;
      if (held.count > 0) return;
      this.#leases.delete(port);
      if (held.retiring && held.epoch === this.#epoch()) this.#close(port);
    };
  }

  /** Closes the tunnel now, or after its last use. */
  retire(port: number): void {
    const lease = this.#leases.get(port);
    if (lease?.epoch === this.#epoch()) lease.retiring = true;
    else this.#close(port);
  }

  /** The tunnel is gone already. */
  forget(port: number): void {
    this.#leases.delete(port);
  }

  /** Closes what only waited for its last use. */
  end(): void {
    const leases = [...this.#leases];
    this.#leases.clear();
    for (const [port, { retiring, epoch }] of leases) if (retiring && epoch === this.#epoch()) this.#close(port);
  }
}
