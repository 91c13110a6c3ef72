import { partlyTranslated } from "../../tables.ts";
import common from "./common.json" with { type: "json" };
import error from "./error.json" with { type: "json" };

export default partlyTranslated({ common, error });
