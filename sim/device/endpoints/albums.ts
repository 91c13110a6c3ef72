import { filledText, list, record, text } from "#shared/readers.ts";
import { noBody } from "../../http/routes.ts";
import { type Endpoint, endpoint, keptFor } from "../device.ts";
import { ok } from "../replies.ts";

type Member = { path: string; type: string };
/** By album; each path is in one once. */
const membersOf = keptFor(() => new Map<string, Map<string, Member>>());

/** What is in the albums that users have made. */
export const albumEndpoints: Endpoint[] = [
  endpoint("GET", "/api/v1/album/:id/items", noBody, ({ params }, device) =>
    ok({ items: [...(membersOf(device).get(params.id)?.values() ?? [])] }),
  ),
  endpoint(
    "POST",
    "/api/v1/album/:id/items",
    record({ items: list(record({ path: filledText(4096), type: text(32) })) }),
    ({ params, body }, device) => {
      const albums = membersOf(device);
      const members = albums.get(params.id) ?? new Map<string, Member>();
      albums.set(params.id, members);
      for (const member of body.items) members.set(member.path, member);
      return ok({ id: params.id });
    },
  ),
];
