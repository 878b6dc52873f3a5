import type { MedalWall, PointsEntry } from "../../contract/online";
import { exactTime } from "../../kit/dates";
import { Arriving } from "../controls/arriving";
import { Outcome } from "../controls/outcome";
import { useOwnNotices } from "../controls/own-notices";
import { useTellChange } from "../controls/own-profile";
import { Button, Table } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useLoaded } from "../controls/use-loaded";
import { siteApi } from "../requests/site-api";
import { pointsReasonLabels, propLabels } from "./account-labels";
import type { TabParts } from "./tab-parts";

export const timeOf = (seconds: number): string => exactTime(new Date(seconds * 1000));

/** How many points came or went. */
export const Change = ({ delta }: { delta: number }) => (
  <td className={delta > 0 ? "up" : "down"}>{delta > 0 ? `+${delta}` : delta}</td>
);

export function LogsTab({ user }: TabParts) {
  const logs = useLoaded(() => siteApi.list<PointsEntry>("/user/points-logs"), user.id);
  return (
    <Arriving of={logs} empty="暂无积分记录">
      {items => (
        <div className="l-scroll">
          <Table className="l-table" heads={["时间", "变动", "来源", "余额"]}>
            {items.map(({ id, created_at, delta, source, balance_after }) => (
              <tr key={id}>
                <td>{timeOf(created_at)}</td>
                <Change delta={delta} />
                <td>{pointsReasonLabels.get(source) ?? source}</td>
                <td>{balance_after}</td>
              </tr>
            ))}
          </Table>
        </div>
      )}
    </Arriving>
  );
}

export const PropsTab = ({ bag }: TabParts) => (
  <Arriving of={bag} empty="背包空空如也">
    {items => (
      <ul className="l-bag">
        {items.map(({ prop_key, quantity }) => (
          <li key={prop_key}>
            <b>{propLabels.get(prop_key) ?? prop_key}</b>
            <span>×{quantity}</span>
          </li>
        ))}
      </ul>
    )}
  </Arriving>
);

export function MedalsTab({ user }: TabParts) {
  const wall = useLoaded(() => siteApi.get<MedalWall>("/user/medals"), user.id);
  const tellChange = useTellChange();
  const wearing = useAction(async (medal_key: string, seen: boolean) => {
    await siteApi.post("/user/medals/wear", { medal_key, seen });
    await Promise.all([wall.reload(), tellChange()]);
  });
  return (
    <Arriving of={wall}>
      {({ all, medals }) => (
        <>
          <Outcome of={wearing} />
          <ul className="l-medal-wall">
            {all.map(({ key, name, desc }) => {
              const own = medals.find(medal => medal.medal_key === key);
              return (
                <li key={key} className={own ? undefined : "l-locked"}>
                  <i aria-hidden="true">🏅</i>
                  <b>{name}</b>
                  <p className="l-muted">{desc}</p>
                  {own && (
                    <Button
                      className="small"
                      aria-pressed={own.worn}
                      disabled={wearing.isBusy}
                      onClick={() => void wearing.run(key, own.worn)}
                    >
                      {own.worn ? "佩戴中" : "佩戴"}
                    </Button>
                  )}
                </li>
              );
            })}
          </ul>
        </>
      )}
    </Arriving>
  );
}

export function NotificationsTab({ user }: TabParts) {
  const notices = useOwnNotices(user.id);
  return (
    <Arriving of={notices}>
      {({ items }) =>
        items.length === 0 ? (
          <p className="empty">暂无通知</p>
        ) : (
          <ul className="l-inbox">
            {items.map(({ id, title, content, is_read, created_at }) => (
              <li key={id} className={is_read ? undefined : "l-unread"}>
                <h3 translate="no">{title}</h3>
                <time>{timeOf(created_at)}</time>
                <p translate="no">{content}</p>
              </li>
            ))}
          </ul>
        )
      }
    </Arriving>
  );
}
