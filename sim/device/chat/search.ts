import type { ChatSession } from "./state.ts";

type Hit = {
  session_id: string;
  agent_id: string;
  title: string;
  snippet: string;
  updated_at: number;
  message_id?: number;
};

const AROUND = 40;

/** Of what only apps read, people see the name of a scheduled task. */
const readable = (content: string): string =>
  content.replace(/```(?:morvane-card|cron-summary)\n([^]*?)```/g, (_, data: string) => {
    const name = /"name":"([^"]*)"/.exec(data)?.[1];
    return name ? `${name}.` : "";
  });

/** Finds the words in titles and messages, newest conversation first. Each conversation is named once. */
export function searchSessions(sessions: ChatSession[], query: string, perAgent: number): Hit[] {
  const wanted = query.toLowerCase();
  const found = new Map<string, number>();
  return sessions
    .toSorted((a, b) => b.view.updated_at - a.view.updated_at)
    .flatMap(({ view, turns }) => {
      const row = turns.flat().findLast(({ content }) => {
        // Most messages don't have the words at all.
        return content?.toLowerCase().includes(wanted) && readable(content).toLowerCase().includes(wanted);
      });
      const count = found.get(view.agent_id) ?? 0;
      if (count >= perAgent || (!row && !view.title.toLowerCase().includes(wanted))) return [];
      found.set(view.agent_id, count + 1);
      const { id: session_id, agent_id, title, updated_at } = view;
      const snippet = marked(row?.content ? readable(row.content) : title, wanted);
      return [{ session_id, agent_id, title, snippet, updated_at, ...(row && { message_id: row.id }) }];
    });
}

/** The words with a little of what stands around them, without halves of words at its ends. */
function marked(text: string, wanted: string): string {
  const at = text.toLowerCase().indexOf(wanted);
  const end = at + wanted.length;
  const before = text.slice(Math.max(0, at - AROUND), at);
  const after = text.slice(end, end + AROUND);
  const begin = at > AROUND ? before.replace(/^\S*\s+/, "…") : before;
  const rest = text.length > end + AROUND ? after.replace(/\s+\S*$/, "…") : after;
  return `${begin}<mark>${text.slice(at, end)}</mark>${rest}`;
}
