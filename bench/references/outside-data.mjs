import { z } from "zod";

const conversations = z.array(
  z.object({
    id: z.string().min(1).max(512),
    title: z.string().max(200).optional(),
    state: z.enum(["idle", "working"]),
    messages: z.int().nonnegative(),
    pinned: z.boolean(),
    members: z.array(z.object({ name: z.string().max(100) })),
  }),
);

export default (rows) => conversations.parse(rows);
