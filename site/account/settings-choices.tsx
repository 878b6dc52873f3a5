import { useRef, useState } from "react";
import type { UserSettings } from "../../contract/online";
import { ActionButton } from "../controls/action-button";
import { Arriving } from "../controls/arriving";
import { readByokConfigs } from "../controls/byok";
import { useLanguageChoice } from "../controls/language-picker";
import { Outcome } from "../controls/outcome";
import { Button, Choices, Tick } from "../controls/pieces";
import { type Told, useAction, useTold } from "../controls/use-action";
import { useEdits } from "../controls/use-edits";
import { type Loaded, useLoaded } from "../controls/use-loaded";
import { legacyUiLanguages, normalizeUiLanguage } from "../languages/languages";
import { tellOfSettings } from "../requests/news";
import { siteApi } from "../requests/site-api";
import { notificationTypes, userPreferences } from "./account-labels";
import type { SettingsParts } from "./tab-parts";

const readSettings = (): Promise<UserSettings> => siteApi.get("/user/settings");
const useSettings = (userId: string): Loaded<UserSettings> => useLoaded(readSettings, userId);

const unset = Object.fromEntries(userPreferences.map(({ key, isOn }) => [key, isOn]));

export function PreferencesPage({ user }: SettingsParts) {
  const settings = useSettings(user.id);
  const prefs = useEdits<Record<string, boolean>>({ ...unset, ...settings.value?.prefs }, "settings.prefs");
  const told = useTold();
  const fontSize = useInstant(settings, "font_size", told);
  const gender = useInstant(settings, "gender_pref", told);
  const letters = useInstant(settings, "accept_dm", told);
  const anonymous = useInstant(settings, "hide_anonymous", told);
  const savePreferences = useAction(async () => {
    const { changed } = prefs;
    await siteApi.put("/user/settings", { prefs: changed });
    settings.change(before => ({ ...before, prefs: { ...before.prefs, ...changed } as UserSettings["prefs"] }));
    prefs.drop(changed);
    tellOfSettings();
    return "偏好已保存";
  }, told);
  return (
    <>
      <h3>偏好设置</h3>
      <Arriving of={settings}>
        {() => (
          <div className="l-form">
            <div className="ui-field">
              收藏标签<p>在个人中心设置你的收藏标签，会用于为你推荐优质作品</p>
            </div>
            <Words
              label="聊天字体设置"
              className="l-sizes"
              words={["Ⅰ", "Ⅱ", "Ⅲ", "Ⅳ", "Ⅴ"].map((word, place) => [place + 1, word])}
              value={fontSize.value}
              onChoose={fontSize.choose}
            />
            <Words
              label="性别偏好（只展示对应性向的作品）"
              words={[
                [0, "无限制"],
                [1, "男性向"],
                [2, "女性向"],
              ]}
              value={gender.value}
              onChoose={gender.choose}
            />
            <div>
              {userPreferences.map(({ key, label }) => (
                <Tick key={key} isOn={!!prefs.fields[key]} onChange={isOn => prefs.edit({ [key]: isOn })}>
                  {label}
                </Tick>
              ))}
              <Tick isOn={!!letters.value} onChange={letters.choose}>
                私信功能（是否接收其他人私信）
              </Tick>
              <Tick isOn={!!anonymous.value} onChange={anonymous.choose}>
                匿名作品控制（是否屏蔽匿名发布的作品）
              </Tick>
            </div>
            <div className="ui-actions">
              <ActionButton className="primary" action={savePreferences}>
                保存偏好
              </ActionButton>
              <Outcome of={told} holds={!prefs.isChanged} />
            </div>
          </div>
        )}
      </Arriving>
    </>
  );
}

/** What is saved as soon as it is chosen. It shows at once, and goes back when it couldn't be saved. */
function useInstant<Name extends keyof UserSettings>(settings: Loaded<UserSettings>, name: Name, told: Told) {
  const [chosen, setChosen] = useState<UserSettings[Name]>();
  const newest = useRef(chosen);
  const { run, isBusy } = useAction(async () => {
    let saved: UserSettings[Name] | undefined;
    // Whoever chooses once more meanwhile means the last one.
    while (saved !== newest.current) {
      const sent = newest.current;
      await siteApi.put("/user/settings", { [name]: sent });
      saved = sent;
      settings.change(all => ({ ...all, [name]: sent }));
      tellOfSettings();
    }
  }, told);
  return {
    value: isBusy ? chosen : settings.value?.[name],
    choose(value: UserSettings[Name]) {
      newest.current = value;
      setChosen(value);
      void run();
    },
  };
}

interface WordsParts {
  label: string;
  className?: string;
  words: (readonly [value: number, word: string])[];
  value: number | undefined;
  onChoose(value: number): void;
}

const Words = ({ label, className = "", words, value, onChoose }: WordsParts) => (
  <div className="ui-field" role="group" aria-label={label}>
    {label}
    <div className={`l-words ${className}`}>
      <Choices of={words} chosen={value} onChoose={onChoose} />
    </div>
  </div>
);

export function NoticesPage({ user }: SettingsParts) {
  const settings = useSettings(user.id);
  const { blocked_notify_types = [] } = settings.value ?? {};
  const isBlocked = Object.fromEntries(notificationTypes.map(({ key }) => [key, blocked_notify_types.includes(key)]));
  const { fields, changed, isChanged, edit, drop } = useEdits<Record<string, boolean>>(isBlocked, "settings.notices");
  const saveNotifySettings = useAction(async () => {
    // They may have chosen others on another device since.
    const { blocked_notify_types: newest } = await readSettings();
    const blocked = [...new Set([...newest, ...Object.keys(changed)])].filter(kind => changed[kind] ?? true);
    await siteApi.put("/user/settings", { blocked_notify_types: blocked });
    settings.change(before => ({ ...before, blocked_notify_types: blocked }));
    drop(changed);
    return "通知设置已保存";
  });
  return (
    <>
      <h3>通知设置</h3>
      <p className="l-muted">用户可自定义屏蔽某类型的消息通知</p>
      <Arriving of={settings}>
        {() => (
          <div className="l-form">
            <div>
              {notificationTypes.map(({ key, label }) => (
                <Tick key={key} isOn={!!fields[key]} onChange={isOn => edit({ [key]: isOn })}>
                  {label}
                </Tick>
              ))}
            </div>
            <div className="ui-actions">
              <ActionButton className="primary" action={saveNotifySettings}>
                保存
              </ActionButton>
              <Outcome of={saveNotifySettings} holds={!isChanged} />
            </div>
          </div>
        )}
      </Arriving>
    </>
  );
}

export function LanguagePage() {
  const { chosen, choose, change } = useLanguageChoice();
  return (
    <>
      <h3>界面语言</h3>
      {legacyUiLanguages.map(({ key, label }) => (
        <label className="ui-tick" key={key}>
          <input
            type="radio"
            name="uilang"
            checked={normalizeUiLanguage(key) === normalizeUiLanguage(chosen)}
            onChange={() => choose(key)}
          />
          {label}
        </label>
      ))}
      <Outcome of={change} />
    </>
  );
}

export function OwnModelsPage({ user, leaveFor }: SettingsParts) {
  const configurations = useLoaded(readByokConfigs, user.id);
  const manage = () => leaveFor("/user", { tab: "byok" });
  return (
    <>
      <h3>自定义 AI 接口（BYOK）</h3>
      <p className="l-prose">
        可保存<b>多套</b> OpenAI 兼容接口；在「作品游玩 / 汐屿聊天」顶部打开<b>自定义API开关</b>
        并选择任意一套——调用你自己的模型，<b>不消耗平台积分</b>
        。密钥加密存储、仅本人可见；请使用已完成合规备案的大模型服务商（如 DeepSeek、MiniMax）。
      </p>
      <Arriving of={configurations}>
        {({ items }) => (
          <>
            {items.map(({ id, name, model, base_url, api_key_masked }) => (
              <div className="l-connection" key={id}>
                <div translate="no">
                  <b>{name || "我的API"}</b> <span>{model}</span>
                  <p>
                    {base_url} ｜ Key {api_key_masked}
                  </p>
                </div>
              </div>
            ))}
            <Button className={items.length ? "" : "primary"} onClick={manage}>
              {items.length ? "➕ 新增/删除配置（前往个人中心「自定义 API」）" : "➕ 去个人中心添加自定义 API 配置"}
            </Button>
          </>
        )}
      </Arriving>
    </>
  );
}
