// For processes that are started without the variables of their parent.
const { dirname, join } = require("node:path");
process.env.NODE_PATH = join(dirname(process.execPath), "../../packages");
require("node:module")._initPaths();
