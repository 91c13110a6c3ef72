import { anything, count, dictionary, either, filledText, finite, flag, listOrNull, matching } from "../readers.ts";
import { nullable, optional, type ReadBy, record, text } from "../readers.ts";

const word = optional(text(512));

/** What a notice is about. `path` is never followed; that there is one makes a billing notice lead nowhere. */
const target = record({
  type: word,
  agent_id: word,
  session_id: word,
  device_sn: word,
  connector_id: word,
  path: optional(anything),
  params: optional(record({ object_id: optional(anything) })),
});

const payload = record({
  turn_id: word,
  raw_signal: word,
  camera_id: word,
  package_id: word,
  template_id: word,
  skill_id: word,
  local_agent_id: word,
  occurred_at: word,
  delayed: optional(flag),
  alert: optional(flag),
});

/** One notice of the cloud's feed. It never brings words of its own: pages have them, by `template_key`. */
export const serverNotification = record({
  id: matching(/^[\w.:@-]+$/, 512),
  kind: word,
  category: word,
  severity: word,
  template_key: word,
  /** Longer texts are shown nowhere. */
  template_params: optional(dictionary(either(finite, text(2000)), 64)),
  push_policy: word,
  target: optional(target),
  agent_id: word,
  session_id: word,
  device_sn: word,
  event_id: word,
  payload: optional(payload),
  source_label: optional(text(2000)),
  created_at: word,
  read_at: optional(nullable(filledText(64))),
});
export type ServerNotification = ReadBy<typeof serverNotification>;

const MOST_ON_A_PAGE = 200;
export const notificationPage = record({
  items: listOrNull(serverNotification, MOST_ON_A_PAGE),
  total: optional(count),
});
