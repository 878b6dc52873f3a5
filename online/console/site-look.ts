import type { KeptLook } from "../../contract/administration";
import { type Fields, isRecord, textOf } from "../../contract/loose-values";
import type { SiteLook } from "../../contract/online";
import type { SessionRecords } from "../account/session";
import { isLonger } from "../requests/fields";

export interface LookRecords extends SessionRecords {
  /** Other servers that are to look the same. */
  peers: string[];
}

export const lookOf = ({ look, contact, peers }: LookRecords): KeptLook => ({ ui: look, contact, peers });

/** What isn't sent stays as it is: the page knows neither the filing numbers nor the offered mascots. */
export function saveLook(site: LookRecords, { ui, contact, peers }: Fields): KeptLook {
  if (!isRecord(ui) || !isRecord(contact) || !Array.isArray(peers)) throw new Error("外观设置无法识别，没有保存。");
  const look = readLook(ui);
  const { title, qq, wechat, email } = textsIn(contact);
  for (const [name, value] of Object.entries(look)) {
    const before = (site.look as Fields)[name];
    (site.look as Fields)[name] = isRecord(before) && isRecord(value) ? { ...before, ...value } : value;
  }
  site.contact = { ...site.contact, ...defined({ title, qq, wechat, email }) };
  // They are only kept. This service sends nothing to other servers.
  site.peers = peers.map(one => textOf(one).trim()).filter(Boolean);
  return lookOf(site);
}

const themeKeys = ["primary", "primary2", "gold", "sidebar", "panel", "text", "text2"];

function readLook(ui: Fields): SiteLook {
  const { theme, background, mascot, logo, extras } = ui;
  const colours = textsIn(theme);
  if (Object.values(colours).some(colour => !/^#[\da-f]{6}$/i.test(colour)))
    throw new Error("颜色应写成 #e3b873 这样的六位色值。");
  const { heroKicker, heroTitle, heroSub, brandCaption, footerLine } = textsIn(extras);
  const { starfield, serifTitle } = isRecord(extras) ? extras : {};
  const figure = textsIn(mascot);
  const sign = textsIn(logo);
  return defined({
    title: typeof ui.title === "string" ? readText(ui.title) : undefined,
    favicon: typeof ui.favicon === "string" ? readAddress(ui.favicon) : undefined,
    theme: theme && Object.fromEntries(themeKeys.flatMap(key => (colours[key] ? [[key, colours[key]]] : []))),
    background: background && readMedium(background, ["none", "image", "video"] as const),
    mascot: mascot && {
      ...readMedium(mascot, ["emoji", "image", "video"] as const),
      ...defined({ name: figure.name, greeting: figure.greeting }),
    },
    logo: logo && {
      ...readMedium(logo, ["text", "image"] as const),
      ...defined({ front: sign.front, back: sign.back }),
    },
    icons: ui.icons && textsIn(ui.icons),
    tools: ui.tools && textsIn(ui.tools),
    iconImgs: ui.iconImgs && addressesIn(ui.iconImgs),
    toolImgs: ui.toolImgs && addressesIn(ui.toolImgs),
    extras: extras && {
      ...defined({ heroKicker, heroTitle, heroSub, brandCaption, footerLine }),
      starfield: starfield !== false,
      serifTitle: serifTitle !== false,
    },
  }) as SiteLook;
}

function readMedium<Type extends string>(
  value: unknown,
  types: readonly [Type, ...Type[]],
): { type: Type; url: string } {
  const { type, url = "" } = textsIn(value);
  return { type: types.find(one => one === type) ?? types[0], url: readAddress(url) };
}

/** Pages load it for everybody, so it is one of this site. */
function readAddress(address: string): string {
  if (address && !/^\/(?![/\\])/.test(address)) throw new Error("图片与视频需要先上传到本站。");
  return address;
}

const MOST_LETTERS = 500;

function readText(text: string): string {
  if (isLonger(text, MOST_LETTERS)) throw new Error("内容太长了。");
  return text;
}

const textsIn = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(isRecord(value) ? value : {}).flatMap(([key, text]) =>
      typeof text === "string" ? [[key, readText(text)]] : [],
    ),
  );

const addressesIn = (value: unknown): Record<string, string> =>
  Object.fromEntries(Object.entries(textsIn(value)).map(([key, address]) => [key, readAddress(address)]));

const defined = <Value extends object>(value: Value): Value =>
  Object.fromEntries(Object.entries(value).filter(([, member]) => member !== undefined)) as Value;
