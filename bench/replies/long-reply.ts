/** A reply as long answers are: mostly sentences, with lists, tables, code and files between them. */
const section = (at: number) => `## ${at}. What changed in week ${at}

Since **${at} November** the pump has also been running between one and five at night, see [the log](https://example.com/log/${at}) and \`heat.yaml\`. The tariff rose by only 3 %, so *nearly all* of the ${at * 12} kWh went into hot water. The report is in /data/agents/main/output/week-${at}.pdf.

- the night setting went from 18 °C back to the factory's 22 °C
- the hot water is now heated **twice**, at two and at four, although nobody is up
- the \`legionella\` cycle runs every ${at} days
  - once for the tank
  - once for the pipes

| Heat pump, kWh | 2025 | 2026 | Change |
| --- | ---: | ---: | ---: |
| October | ${at * 20} | ${at * 21} | +${at} |
| November | ${at * 30} | ${at * 61} | **+${at * 31}** |
| December | ${at * 31} | | |

With the old night setting back, a cold week costs about ${at} € less. Set it like this, then wait for a day:

\`\`\`${at % 2 ? "ts" : "yaml"}
${
  at % 2
    ? `// Adds up what night ${at} needs
export function energy(samples: Sample[]): number {
  const total = samples.reduce((sum, { watts }) => sum + watts, 0);
  return total > ${at}000 ? Math.round(total / 1000) : 0;
}`
    : `night:
  from: "22:30"
  room: 18 # was 22 since the update
  days: [${at}, ${at + 1}]`
}
\`\`\`

1. Open the panel and choose **Night**
2. Set the room to 18 °C, then press *Save*
3. Look at the meter on day ${at + 3}

> A pump that runs less often lasts longer, says the installer of number ${at}.

`;

export const longReply = (length: number): string => {
  let text = "";
  for (let at = 1; text.length < length; at++) text += section(at);
  return text.slice(0, length);
};
