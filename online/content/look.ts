import type { SiteContact, SiteLook } from "../../contract/online";

/** How the site looks until an administrator changes it. What is absent follows the defaults of the pages. */
export const look: SiteLook = {
  title: "澜庭汐屿",
  theme: {
    primary: "#e3b873",
    primary2: "#97c5c7",
    gold: "#e3b873",
    sidebar: "#0f1315",
    panel: "#1c2226",
    text: "#ece5d6",
    text2: "#c0baad",
  },
  background: { type: "none", url: "" },
  extras: { starfield: true, serifTitle: true },
  icp: "示例备案号 00000000 号",
  police: "示例公网安备 00000000000000 号",
};

/** Whom readers can turn to; "忘记密码？" leads there too. */
export const contact: SiteContact = { title: "联系我们", email: "support@example.com" };
