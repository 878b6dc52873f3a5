import { type ReactNode, useId } from "react";
import type { Person, PointsEntry, Prop } from "../../contract/online";
import { Arriving } from "../controls/arriving";
import { Failure, Outcome } from "../controls/outcome";
import { Avatar } from "../controls/person";
import { Button, Form, Table } from "../controls/pieces";
import { useAction } from "../controls/use-action";
import { useLine } from "../controls/use-line";
import { useLoaded } from "../controls/use-loaded";
import { tellOfSettings } from "../requests/news";
import { siteApi } from "../requests/site-api";
import { pointsReasonLabels, propLabels } from "./account-labels";
import { Change, timeOf } from "./record-tabs";
import type { SettingsParts } from "./tab-parts";

export function FollowingPage({ user }: SettingsParts) {
  const people = useLoaded(() => siteApi.list<Person>("/user/following"), user.id);
  const unfollowUser = useAction(async (target_id: string) => {
    await siteApi.post("/user/follow", { target_id, seen: true });
    people.change(all => all.filter(({ id }) => id !== target_id));
    tellOfSettings();
  });
  return (
    <>
      <h3>我的关注</h3>
      <Outcome of={unfollowUser} />
      <Arriving of={people} empty={NOBODY}>
        {all => (
          <People people={all}>
            {({ id }) => (
              <Button className="small" disabled={unfollowUser.isBusy} onClick={() => void unfollowUser.run(id)}>
                取消关注
              </Button>
            )}
          </People>
        )}
      </Arriving>
    </>
  );
}

export function FansPage({ user }: SettingsParts) {
  const people = useLoaded(() => siteApi.list<Person>("/user/fans"), user.id);
  return (
    <>
      <h3>我的粉丝</h3>
      <Arriving of={people} empty={NOBODY}>
        {all => <People people={all} />}
      </Arriving>
    </>
  );
}

const NOBODY = "空空如也～";

const People = ({ people, children }: { people: Person[]; children?(person: Person): ReactNode }) =>
  people.map(person => (
    <div className="ui-line l-person" key={person.id}>
      <Avatar avatar={person.avatar || [...person.name][0] || "?"} size={36} />
      <div>
        <b translate="no">{person.name}</b>
        <small>Lv.{person.level}</small>
      </div>
      {children?.(person)}
    </div>
  ));

export function OrdersPage({ user }: SettingsParts) {
  const { failure } = useLoaded(() => siteApi.get("/user/orders"), user.id);
  return (
    <>
      <h3>运营数据（支付与充值渠道暂未开放，敬请期待）</h3>
      {failure && <Failure text={failure} />}
      <p className="empty">当前平台以「自定义 API 自接」模式运营，暂无充值/支付功能。</p>
    </>
  );
}

export function PointsPage({ user }: SettingsParts) {
  const logs = useLoaded(() => siteApi.list<PointsEntry>("/user/points-logs"), user.id);
  return (
    <>
      <h3>积分详情</h3>
      <Arriving of={logs} empty="暂无积分记录">
        {items => (
          <Table className="l-table" heads={["来源", "积分", "时间"]}>
            {items.map(({ id, source, delta, created_at }) => (
              <tr key={id}>
                <td title={pointsReasonLabels.get(source)} translate="no">
                  {source}
                </td>
                <Change delta={delta} />
                <td>{timeOf(created_at)}</td>
              </tr>
            ))}
          </Table>
        )}
      </Arriving>
    </>
  );
}

export function PropsPage({ user }: SettingsParts) {
  const bag = useLoaded(() => siteApi.list<Prop>("/user/props"), user.id);
  return (
    <>
      <h3>道具背包</h3>
      <Arriving of={bag} empty="背包空空如也">
        {items => (
          <ul className="l-cards">
            {items.map(({ prop_key, quantity }) => (
              <li key={prop_key} title={propLabels.get(prop_key)}>
                <i aria-hidden="true">🎫</i>
                <b translate="no">{prop_key}</b>
                <span>×{quantity}</span>
              </li>
            ))}
          </ul>
        )}
      </Arriving>
    </>
  );
}

export function BlacklistPage({ user }: SettingsParts) {
  const label = useId();
  const people = useLoaded(() => siteApi.list<Person>("/user/blacklist"), user.id);
  const target = useLine("blacklist");
  const changing = useAction(async (task: () => Promise<unknown>) => {
    await task();
    await people.reload();
  });
  const add = () =>
    changing.run(async () => {
      await siteApi.post("/user/blacklist", { target_id: target.text.trim() });
      target.clear();
    });
  const removeFromBlacklist = (target_id: string) => changing.run(() => siteApi.del("/user/blacklist", { target_id }));
  return (
    <>
      <h3 id={label}>黑名单</h3>
      <Form className="l-add" onSend={() => target.text.trim() && add()}>
        <input
          aria-labelledby={label}
          placeholder="输入用户 ID 拉黑"
          value={target.text}
          translate="no"
          onChange={({ currentTarget }) => target.write(currentTarget.value)}
        />
        <Button type="submit" disabled={changing.isBusy}>
          拉黑
        </Button>
      </Form>
      <Outcome of={changing} />
      <Arriving of={people} empty="暂无黑名单">
        {all =>
          all.map(({ id, name }) => (
            <div className="ui-line l-person" key={id}>
              <b translate="no">{name}</b>
              <Button className="small danger" disabled={changing.isBusy} onClick={() => void removeFromBlacklist(id)}>
                移出
              </Button>
            </div>
          ))
        }
      </Arriving>
    </>
  );
}
