/** The protocol that the vault's plugin speaks; older ones can't be told where to go. */
type Plugin = { protocolVersion?: number; refuses?: boolean };

/** Plays Obsidian with a vault whose plugin works in the device's files: it leaves a note there. */
export async function playVault(opened: string, { protocolVersion = 2, refuses = false }: Plugin = {}): Promise<void> {
  const { searchParams } = new URL(opened);
  const door = `http://127.0.0.1:${searchParams.get("port")}/${searchParams.get("ticket")}`;
  const { address, username, password } = (await (await fetch(door)).json()) as Record<string, string>;
  const authorization = `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
  const body = "# Sunday\n\nThe tide turns at six.\n";
  const isWritten =
    !refuses && (await fetch(`${address}Sunday.md`, { method: "PUT", headers: { authorization }, body })).ok;
  const result = isWritten ? { ok: true, protocolVersion, transport: "lan" } : { ok: false, reason: "refused" };
  await fetch(door, { method: "POST", body: JSON.stringify(result) });
}
