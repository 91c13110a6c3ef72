/** Who says what about the school's roof, again and again. */
export const roofTalk: readonly [speaker: number, text: string][] = [
  [1, "So, three offers are on the table. The cheapest one is from Lorenz, forty-four and a half thousand."],
  [2, "But that is without the scaffolding, isn’t it?"],
  [
    3,
    "Right. Mine has everything in it, and my people are free in the Easter holidays. Two weeks, and the children never see us.",
  ],
  [4, "And if it rains?"],
  [3, "Then we cover it every evening. That has worked for twenty years."],
  [1, "What about the gym? The handball club trains there on Tuesdays and won’t be happy to move."],
  [2, "It can stay open if we close only the west entrance."],
  [1, "Good. Then I’ll write to the parents after the Christmas party."],
  [4, "The insurance wants to see the old roof first. Who has the key to the scaffolding?"],
  [2, "I’ll ask them. The town pays sixty per cent, if we send the papers before the eighteenth."],
  [3, "You get ten years of guarantee from me, in writing."],
];

export const roofReport = {
  headline: "Brandt gets the roof, if he starts in the Easter holidays",
  summary:
    "The committee compared three offers. Brandt’s costs 4,200 € more than the cheapest one, but includes the scaffolding and a ten-year guarantee. The town pays 60 %.",
  decisions: [
    { content: "Accept Brandt’s offer, 48,700 €", reason: "Only he can finish within the two weeks of the holidays." },
    { content: "The gym stays open, the west entrance is closed" },
  ],
  action_items: [
    { task: "Send the signed offer", owner: "Helen", due: "December 14" },
    { task: "Ask the town for the grant", owner: "Robin", due: "December 18" },
    { task: "Tell the parents about the entrance", owner: "Ines", due: "January" },
  ],
  risks: [{ title: "Rain in the first week moves the end past the holidays" }],
  open_questions: [
    { question: "Who keeps the key to the scaffolding?" },
    { question: "Does the insurance want to see the old roof first?" },
  ],
  speaker_summaries: [
    { speaker: "S1", summary: "Leads the meeting, compares the offers and thinks of the handball club." },
    { speaker: "S2", summary: "Asks about the scaffolding and suggests to close only the west entrance." },
    { speaker: "S3", summary: "Explains what is in his offer, and promises to be done in two weeks." },
    { speaker: "S4", summary: "Asks what happens when it rains, and wants to hear the insurance first." },
  ],
};

export const yearlyReport = {
  headline: "The water pipe is renewed, and the fee stays as it is",
  summary: "Four hours about water, hedges and the summer party. The accounts were approved with two votes against.",
  key_points: [
    { title: "Water", detail: "The pipe from 1974 leaks in three places." },
    { title: "Hedges", detail: "1.25 m is the limit, also for number 14." },
  ],
  decisions: [{ content: "The pipe is renewed in October", reason: "Then nobody needs water.", impact: "12,400 €" }],
  timeline: [
    { title: "Accounts", summary: "Approved.", time: "0:12" },
    { title: "Hedges", summary: "Much was said.", time: "1:40" },
  ],
};
