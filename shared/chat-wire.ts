/** What the device's agents write into their replies for the client to read. People never see it. */

/** Labels of fenced blocks. */
export const CONNECTOR_SETUP_DRAFT_FENCE = "morvane-connector-setup";
export const HARDWARE_ENROLLMENT_INTENT_FENCE = "morvane-hardware-enrollment";
export const CONNECTOR_ENROLLMENT_INTENT_FENCE = "morvane-connector-enrollment";
export const HARDWARE_CAMERA_INTENT_FENCE = "morvane-camera-enrollment";
export const SCHEDULE_WIZARD_FENCE = "morvane-schedule-wizard";
/** A scheduled task that the agent wants to make, change or delete. */
export const CRON_ACTION_FENCE = "morvane-cron-action";
export const CARD_FENCE = "morvane-card";

/** Around the code of a generated app. */
export const APP_BLOCK_OPEN = "<!-- morvane-app -->";
export const APP_BLOCK_CLOSE = "<!-- /morvane-app -->";

/** A recommendation to create something: the payload stands in the opening comment, then a text for other readers. */
export const CREATION_OPEN = "<!-- morvane-creation:";
export const CREATION_CLOSE = "<!-- /morvane-creation-suggest -->";
export const CREATION_RESULT_OPEN = "<!-- morvane-creation-result:";
export const COMMENT_CLOSE = "-->";
/** Characters of base64url. */
export const MAX_CREATION_PAYLOAD = 16_384;
