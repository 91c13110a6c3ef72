import { keepKeysHere } from "#src/services/page/keys-stay-here.ts";

keepKeysHere();
document.body.append(document.createElement("textarea"));
