import { cleanup, configure } from "@testing-library/react";
import { afterEach } from "vitest";

// On a busy computer the page of a test can need much longer than a second.
configure({ asyncUtilTimeout: 20_000 });

// All test files of a process share one page.
afterEach(cleanup);
