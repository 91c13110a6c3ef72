import { render } from "@testing-library/react";
import { expect, test } from "vitest";
import { SearchSnippet } from "./search-snippet.tsx";

test.each([
  ['```cron-summary {"job_id":"a1b2","name":"<mark>Water</mark> the plants","sched', "Water the plants"],
  ['_id":"a1","name":"Bins","prompt":"Take the <mark>bins</mark> out","timezone":null}', "Bins, Take the bins out"],
  ['Set "name": to <mark>that</mark>', 'Set "name": to that'],
])("what is found in %s reads as words", (text, words) => {
  const { container } = render(<SearchSnippet text={text} />);
  expect(container.textContent).toBe(words);
});
