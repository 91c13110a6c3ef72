import { configure } from "@testing-library/react";

// On a busy computer the page of a test can need much longer than a second.
configure({ asyncUtilTimeout: 20_000 });
