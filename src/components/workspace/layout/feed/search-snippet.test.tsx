import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { SearchSnippet } from "./search-snippet.tsx";

test.each([
  ['```cron-summary {"job_id":"a1b2","name":"<mark>Water</mark> the plants","sched', "Water the plants"],
  ['_id":"a1","name":"Bins","prompt":"Take the <mark>bins</mark> out","timezone":null}', "Bins, Take the bins out"],
  ['{"name":"<mark>Bins</mark>","schedule":"0 8 * * 1","prompt":"Out', "Bins, Out"],
  ['Yes.\n\n```morvane-card\n{"reason":"modification_<mark>done</mark>","arch', "Yes."],
  [
    "ic* and `code`\n- **<mark>Done</mark>** in *Mia’s* <b>room_2</b>\n```sh\nnpm i",
    "ic and code Done in Mia’s <b>room_2</b> npm i",
  ],
  [
    "| Cause | Share |\n| --- | ---: |\n| Higher <mark>price</mark> | 11 % |\n| The stu",
    "Cause, Share Higher price, 11 % The stu",
  ],
  ['Set "name": to <mark>that</mark>', 'Set "name": to that'],
])("what is found in %s reads as words", (text, words) => {
  const { container } = render(<SearchSnippet text={text} />);
  expect(container.textContent).toBe(words);
});
