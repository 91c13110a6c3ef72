import { cleanup, configure } from "@testing-library/react";
import { afterAll, afterEach, beforeEach } from "vitest";

// On a busy computer the page of a test can need much longer than a second.
configure({ asyncUtilTimeout: 20_000 });

// All test files of a process share one page. Where a test has had it go, it is there again for the next one.
beforeEach(() => void window.dispatchEvent(new Event("pageshow")));
afterEach(cleanup);
afterAll(() => {
  localStorage.clear();
  sessionStorage.clear();
});
