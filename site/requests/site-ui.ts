import { useEffect, useState } from "react";
import type { SiteContact, SiteLook, ThemeColours } from "../../contract/online";
import { listen } from "./listen";
import { siteApi } from "./site-api";
import { nameSite } from "./tab-title";

/** The look of the site, as far as its keepers haven't chosen another one. */
export const defaultSiteUi = {
  title: "澜庭汐屿",
  theme: {
    primary: "#4e5bd1",
    primary2: "#6c79f2",
    gold: "#c9a84c",
    sidebar: "#14161f",
    panel: "#ffffff",
    text: "#1f2430",
    text2: "#6b7280",
  },
  background: { type: "none", url: "" },
  mascot: {
    type: "emoji",
    url: "",
    name: "小屿",
    greeting: "你好，我是小屿～有问题随时点我反馈，也可以联系客服哦！",
  },
  logo: { type: "text", front: "澜庭", back: "汐屿", url: "" },
  favicon: "",
  icons: {
    explore: "🧭",
    create: "🎨",
    gifts: "🎁",
    checkin: "📅",
    lottery: "🎰",
    chat: "💬",
    xiyu: "🌐",
    stories: "📖",
    forum: "🏮",
    user: "👤",
    admin: "🛡️",
    imggen: "🖼️",
  },
  iconImgs: {},
  toolImgs: {},
  mascots: [],
  tools: { announce: "📢", message: "💬", faq: "❓", noimg: "🖼️" },
  extras: {
    heroKicker: "LAN TING · INTERACTIVE ARCHIVE",
    heroTitle: "择一扇门，进入另一个世界",
    heroSub: "探索角色、故事与想象力共同生长的 AI 互动宇宙。",
    brandCaption: "INTERACTIVE MULTIVERSE",
    starfield: true,
    serifTitle: true,
    footerLine: "澜庭汐屿 · 16+ AI 互动内容平台 ｜ 娱乐 · 创作 · 沉浸式互动叙事",
  },
} satisfies SiteLook;

export const defaultContact: Required<SiteContact> = { title: "联系客服", qq: "", wechat: "", email: "" };

/** The look with nothing missing but the filing numbers, which have no default. */
export type WholeSiteUi = SiteLook & {
  [Field in keyof typeof defaultSiteUi]-?: Required<NonNullable<SiteLook[Field]>>;
};

interface SiteUi {
  ui: WholeSiteUi;
  contact: Required<SiteContact>;
}

const RENEWED = "ltxy-site-ui";

/** Somebody has changed the look on this page. */
export const renewSiteUi = (): boolean => dispatchEvent(new Event(RENEWED));

/** Until the service has answered, and where it doesn't, the defaults. */
export function useSiteUi(): SiteUi {
  const [look, setLook] = useState<SiteUi>({ ui: defaultSiteUi, contact: defaultContact });
  useEffect(() => {
    let isHere = true;
    const load = () =>
      void siteApi.get<{ ui?: SiteLook; contact?: SiteContact } | null>("/site/ui").then(
        answer => {
          if (!isHere || !answer) return;
          const ui = wholeSiteUi(answer.ui);
          setLook({ ui, contact: { ...defaultContact, ...answer.contact } });
          applySiteUi(ui);
        },
        () => {},
      );
    load();
    const leave = listen({ [RENEWED]: load });
    return () => {
      isHere = false;
      leave();
    };
  }, []);
  return look;
}

export function wholeSiteUi(ui: SiteLook = {}): WholeSiteUi {
  const { theme, background, mascot, logo, icons, tools, extras } = defaultSiteUi;
  return {
    ...defaultSiteUi,
    ...ui,
    theme: { ...theme, ...ui.theme },
    background: { ...background, ...ui.background },
    mascot: { ...mascot, ...ui.mascot },
    logo: { ...logo, ...ui.logo },
    icons: { ...icons, ...ui.icons },
    tools: { ...tools, ...ui.tools },
    extras: { ...extras, ...ui.extras },
  } as WholeSiteUi;
}

/** `site.css` says where they act. */
export const siteThemeVariables: Record<keyof ThemeColours, string> = {
  primary: "--primary",
  primary2: "--primary-2",
  gold: "--gold",
  sidebar: "--sidebar",
  panel: "--panel",
  text: "--text",
  text2: "--text-2",
};

/** Gives the page a look. What is missing in it stays as it is, but for the background and the two switches. */
export function applySiteUi({ theme, extras, title, favicon, background }: SiteLook = {}): void {
  for (const [name, variable] of Object.entries(siteThemeVariables)) {
    const colour = theme?.[name as keyof ThemeColours];
    if (colour) document.documentElement.style.setProperty(variable, colour);
  }
  document.body.classList.toggle("no-starfield", extras?.starfield === false);
  document.body.classList.toggle("no-serif", extras?.serifTitle === false);
  if (title) nameSite(`${title} - 16+ AI 角色扮演创作平台`);
  if (favicon) showFavicon(favicon);
  if (background?.url && (background.type === "image" || background.type === "video"))
    showBackground(background.type, background.url);
  else clearSiteBackground();
}

function showFavicon(address: string): void {
  const link = document.querySelector<HTMLLinkElement>('link[rel="icon"]') ?? document.createElement("link");
  if (link.getAttribute("href") === address) return;
  link.rel = "icon";
  link.removeAttribute("type");
  link.href = address;
  document.head.append(link);
}

const BACKGROUND = "site-bg-layer";

export const clearSiteBackground = (): void => document.getElementById(BACKGROUND)?.remove();

/** A film that is playing goes on. */
function showBackground(type: "image" | "video", address: string): void {
  const layer = document.getElementById(BACKGROUND) ?? document.createElement("div");
  const shown = layer.querySelector<HTMLElement>("[data-address]");
  if (shown?.dataset.address === address && shown.localName === (type === "video" ? "video" : "img")) return;
  const medium = type === "video" ? silentVideo() : Object.assign(new Image(), { alt: "" });
  medium.dataset.address = address;
  medium.src = address;
  const overlay = document.createElement("div");
  overlay.className = "site-bg-overlay";
  layer.id = BACKGROUND;
  layer.replaceChildren(medium, overlay);
  if (!layer.isConnected) document.body.append(layer);
}

function silentVideo(): HTMLVideoElement {
  const video = Object.assign(document.createElement("video"), {
    autoplay: true,
    muted: true,
    loop: true,
    playsInline: true,
  });
  video.setAttribute("muted", "");
  return video;
}
