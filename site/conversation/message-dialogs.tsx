import { exactTime } from "../../kit/dates";
import { Arriving } from "../controls/arriving";
import { Dialog } from "../controls/dialog";
import { Button } from "../controls/pieces";
import { useLoaded } from "../controls/use-loaded";
import { useHost } from "../requests/host";
import { siteApi } from "../requests/site-api";
import { placeFields } from "./play-place";
import type { Play } from "./play-state";

interface Cost {
  model: string;
  input_cost: number;
  output_cost: number;
  points_cost: number;
  created_at: number;
}

interface CostParts {
  play: Play;
  message: string;
  onClose(): void;
}

/** What a reply has cost. In the application that is known to the model's own service alone. */
export function CostDialog({ play, message, onClose }: CostParts) {
  const cost = useLoaded(
    () => siteApi.get<Cost>("/messages/cost", { id: message, ...placeFields(play.place) }),
    message,
  );
  const { application } = useHost();
  const points = (value = 0) => `${value} 积分`;
  const costs = (cost: Cost) => [
    ["输入消耗", points(cost.input_cost)],
    ["输出消耗", points(cost.output_cost)],
    ["合计", points(cost.points_cost)],
  ];
  return (
    <Dialog title="消耗详情" className="l-small" onClose={onClose}>
      <div className="dlg-body">
        <Arriving of={cost}>
          {cost => (
            <table>
              <tbody>
                {[
                  ["模型", cost.model || "-"],
                  ...(application ? [["费用", "在线模型由你的服务商结算"]] : costs(cost)),
                  ["时间", exactTime(new Date(cost.created_at * 1000))],
                ].map(([name, value]) => (
                  <tr key={name}>
                    <th scope="row">{name}</th>
                    <td>{value}</td>
                  </tr>
                ))}
              </tbody>
            </table>
          )}
        </Arriving>
      </div>
    </Dialog>
  );
}

/** Why an action was refused for its content. It lies above every other dialog. */
export function ViolationDialog({ text, onClose }: { text: string; onClose(): void }) {
  return (
    <Dialog title="🚨 违规警告" className="l-small warning" closeLabel="" onClose={onClose}>
      <div className="dlg-body">
        <p>{text}</p>
        <p>请遵守平台社区规范，多次发布违规内容将被限制使用。</p>
      </div>
      <footer>
        <Button onClick={onClose}>我知道了</Button>
      </footer>
    </Dialog>
  );
}
