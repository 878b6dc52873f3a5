import { useEffect, useEffectEvent, useState } from "react";
import {
  type Checkin,
  type CheckinCalendar,
  type Draw,
  type Prize,
  type SiteUser,
  stardustPrices,
} from "../../contract/online";
import { Missing } from "../controls/arriving";
import { Failure, SignInFirst } from "../controls/outcome";
import { useTellChange } from "../controls/own-profile";
import { PageTitleRow } from "../controls/page-title";
import { Button } from "../controls/pieces";
import { useAction, useTold } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { useSession } from "../requests/session";
import { LostAnswer, siteApi } from "../requests/site-api";
import { lotteryColors } from "./account-labels";
import { MonthOfCheckins } from "./checkin-calendar";
import { Figures } from "./figures";
import { PrizeWheel } from "./prize-wheel";
import { rotationTo, wheelSectorAngles } from "./wheel-geometry";
import "./checkin.css";

const stardustShopItems = [
  { key: "refresh_card", name: "刷新卡", desc: "重新生成回复不扣积分" },
  { key: "retroactive_sign", name: "补签卡", desc: "补签漏掉的日期" },
  { key: "lottery_ticket", name: "抽奖机会", desc: "用紫晶兑换 1 次转盘抽奖" },
] as const;

/** How long the wheel turns, and then a moment more. */
const TURNING_MS = 4300;

const wantsLessMotion = () => matchMedia("(prefers-reduced-motion: reduce)").matches;

export function CheckinLotteryPage() {
  const { user } = useSession();
  return (
    <main id="l-main" className="content" lang="zh-Hans" dir="ltr">
      <PageTitleRow>🎰 每日签到抽奖</PageTitleRow>
      {user ? <CheckinLottery user={user} /> : <SignInFirst />}
    </main>
  );
}

function CheckinLottery({ user }: { user: SiteUser }) {
  const tellChange = useTellChange();
  // Whoever waits for the next day at an open page can check in when it begins.
  const state = useLoaded(loadCheckinData, user.id, { everyMs: ({ untilTomorrowMs }) => untilTomorrowMs });
  const { day, calendar, prizes = [] } = state.value ?? {};
  /** The wheel may have been turned, and nobody has been told what it gave. */
  const [isUntold, setUntold] = useState(false);
  const tickets = Math.max(state.value?.tickets ?? 0, Number(isUntold));
  const [rotation, setRotation] = useState(0);
  const [won, setWon] = useState("");
  const catchUp = () => Promise.all([tellChange(), state.reload()]);

  /** What is refused may have been done on another device. */
  const post = <Answer,>(path: string, fields = {}): Promise<Answer> =>
    siteApi.post<Answer>(path, fields).catch(async error => {
      // Pressed once more after a lost answer, a button learns what has come of it.
      if (!(error instanceof LostAnswer)) await catchUp();
      throw error;
    });

  const told = useTold("outcome of checking in");
  const checkIn = useAction(async () => {
    const { points, consecutive, extra = "" } = await post<Checkin>("/user/checkin");
    await catchUp();
    return `签到成功：+${points} 积分 +1 紫晶 +1 次抽奖机会，已连续 ${consecutive} 天${extra}。快去转转盘吧！`;
  }, told);

  const drawLottery = useAction(async () => {
    setWon("");
    const { prize } = await post<Draw>("/user/lottery/draw").catch(error => {
      setUntold(error instanceof LostAnswer);
      throw error;
    });
    setUntold(false);
    state.change(before => ({ ...before, tickets: before.tickets - 1 }));
    const sector = Math.max(
      prizes.findIndex(({ key }) => key === prize.key),
      0,
    );
    setRotation(rotationTo(rotation, wheelSectorAngles(prizes), sector));
    if (!wantsLessMotion()) await new Promise(resolve => setTimeout(resolve, TURNING_MS));
    setWon(prize.name);
    await catchUp();
    return `🎉 恭喜获得：${prize.name}！`;
  }, told);

  const exchangeStardust = useAction(async (item: string) => {
    await post("/user/stardust/exchange", { item });
    await catchUp();
    return "兑换成功 ✓";
  }, told);

  const forget = useEffectEvent(told.clear);
  // On the next day it would seem that the reader had checked in already.
  useEffect(() => (day ? () => forget() : undefined), [day]);

  const canCheckIn = calendar?.can_today !== false;
  const { failure } = told;
  // While the wheel turned, a check-in or the shop may have brought another turn.
  const notice = drawLottery.notice ? `${drawLottery.notice}剩余抽奖机会 ${tickets} 次` : told.notice;
  return (
    <>
      <div className="l-news">
        <div role="status">{notice && <p className="l-info">{notice}</p>}</div>
        {failure && failure !== state.failure ? <Failure text={failure} /> : <Missing of={state} />}
      </div>
      <Figures of={{ 紫晶: user.stardust, 抽奖机会: tickets, 已连续签到: `${calendar?.consecutive ?? "-"} 天` }} />
      <div className="l-checkin">
        <section className="l-wheel">
          <Button
            className={canCheckIn ? "primary" : ""}
            disabled={checkIn.isBusy || !canCheckIn}
            onClick={() => void checkIn.run()}
          >
            {checkIn.isBusy
              ? "签到中…"
              : canCheckIn
                ? "✍ 立即签到（+积分 +1紫晶 +1抽奖机会）"
                : "✅ 今日已签到（获得 +1 紫晶 +1 抽奖机会）"}
          </Button>
          <Wheel
            prizes={prizes}
            tickets={tickets}
            rotation={rotation}
            won={won}
            isTurning={drawLottery.isBusy}
            isNext={!canCheckIn}
            comesWithCheckin={!!calendar?.can_today}
            onTurn={() => void drawLottery.run()}
          />
          <p className="l-muted">每日签到获得 1 次抽奖机会 + 1 块紫晶；紫晶可在商店兑换道具。</p>
        </section>
        <div className="l-checkin-side">
          <MonthOfCheckins calendar={calendar} />
          <StardustShop
            user={user}
            isBusy={exchangeStardust.isBusy}
            onExchange={item => void exchangeStardust.run(item)}
          />
          <Odds prizes={prizes} />
        </div>
      </div>
    </>
  );
}

interface WheelParts {
  prizes: Prize[];
  tickets: number;
  rotation: number;
  /** What was drawn last. */
  won: string;
  isTurning: boolean;
  /** Turning it is what one comes to next. */
  isNext: boolean;
  /** Today's check-in, which gives a turn, is still to come. */
  comesWithCheckin: boolean;
  onTurn(): void;
}

const Wheel = ({ prizes, tickets, rotation, won, isTurning, isNext, comesWithCheckin, onTurn }: WheelParts) => (
  <>
    <PrizeWheel prizes={prizes} rotation={rotation} isTurning={isTurning} />
    <p className={won ? "l-drawn result-banner" : "l-drawn"}>
      {won ? (
        <>
          🎉 恭喜获得：<b>{won}</b>！
        </>
      ) : (
        isTurning && "转盘旋转中…"
      )}
    </p>
    <Button className={isNext && tickets > 0 ? "primary" : ""} disabled={isTurning || tickets <= 0} onClick={onTurn}>
      {isTurning
        ? "旋转中…"
        : tickets > 0
          ? `🎯 转动转盘（剩余 ${tickets} 次）`
          : comesWithCheckin
            ? "今日签到后可抽奖 1 次"
            : "今日抽奖机会已用完，明天签到再来～"}
    </Button>
  </>
);

interface ShopParts {
  user: SiteUser;
  isBusy: boolean;
  onExchange(item: string): void;
}

const StardustShop = ({ user, isBusy, onExchange }: ShopParts) => (
  <section className="l-shop">
    <h2>
      紫晶商店 <small>当前紫晶 {user.stardust}</small>
    </h2>
    {stardustShopItems.map(({ key, name, desc }) => (
      <div className="ui-line" key={key}>
        <div>
          <b>
            {name} <span>{stardustPrices[key]} 紫晶</span>
          </b>
          <small>{desc}</small>
        </div>
        <Button
          className="small"
          disabled={isBusy || user.stardust < stardustPrices[key]}
          onClick={() => onExchange(key)}
        >
          兑换
        </Button>
      </div>
    ))}
  </section>
);

const Odds = ({ prizes }: { prizes: Prize[] }) => (
  <section className="l-odds">
    <h2>
      概率公示<small>（颜色与转盘区块一一对应 · 合规要求）</small>
    </h2>
    <ul>
      {prizes.map(({ key, name, probability }, place) => (
        <li key={key}>
          <i style={{ background: lotteryColors[place % lotteryColors.length] }} />
          {name}
          <span>{probability}%</span>
        </li>
      ))}
    </ul>
  </section>
);

interface CheckinState {
  /** Such as "2026-02-28". */
  day: string;
  calendar: CheckinCalendar;
  tickets: number;
  prizes: Prize[];
  /** From when it was read. */
  untilTomorrowMs: number;
}

const DAY_MS = 86_400_000;

async function loadCheckinData(): Promise<CheckinState> {
  // The service's days turn with universal time.
  const day = new Date().toISOString().slice(0, 10);
  const [calendar, { tickets }, { prizes }] = await Promise.all([
    siteApi.get<CheckinCalendar>("/user/checkin/calendar", { month: day.slice(0, 7) }),
    siteApi.get<{ tickets: number }>("/user/lottery/status"),
    siteApi.get<{ prizes: Prize[] }>("/user/lottery/probability"),
  ]);
  return { day, calendar, tickets, prizes, untilTomorrowMs: DAY_MS - (Date.now() % DAY_MS) + 1000 };
}
