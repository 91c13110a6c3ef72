import { noBody, routesOf } from "../http/routes.ts";
import { cloudApiEnvelope } from "./envelopes.ts";
import { simplePage } from "./choice-page.ts";
import { bearerOfAnyFamily, family, pages } from "./families.ts";
import type { Cloud } from "./cloud.ts";

/** The documents that hold now. */
export const agreements = family(bearerOfAnyFamily, cloudApiEnvelope, (route) => [
  route("GET", "/agent/v1/api/protocols", noBody, ({ query }, { cloud }) => {
    const isChinese = query.get("locale")?.startsWith("zh") ?? false;
    return [
      {
        type: "cloud_model",
        title: isChinese ? "云端模型协议" : "Agreement about cloud models",
        version: cloud.agreement,
        url: `${cloud.url()}/agreements/cloud-models/${isChinese ? "zh-cn" : "en"}`,
      },
    ];
  }),
]);

export const agreementPages = pages([
  routesOf<Cloud>()("GET", "/agreements/cloud-models/:language", noBody, ({ params }, { agreement }) =>
    params.language === "zh-cn"
      ? simplePage({ lang: "zh-CN", title: "云端模型协议", text: `此页面代替 ${agreement} 版协议。` })
      : simplePage({
          lang: "en",
          title: "Agreement about cloud models",
          text: `This page stands in for version ${agreement} of the agreement.`,
        }),
  ),
]);
