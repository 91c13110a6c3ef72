/** Texts with links or marks in them. It reads them like HTML, which the first screen does without. */
export { Trans } from "react-i18next";
