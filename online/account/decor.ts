import type { Fields } from "../../contract/loose-values";
import { memberLevelTitles, nameEffects } from "../../contract/member-titles";
import type { Decor, Milestone, Ornament, Referral } from "../../contract/online";
import { ServiceRefusal } from "../../service/service-request";
import type { LibraryRecords } from "../libraries/libraries";
import { FOR_AN_INVITED_FRIEND, tierOf } from "../readers/growth";
import type { User } from "../readers/people";
import type { Table, UserCall } from "../requests/call";
import type { CheckinRecords } from "./checkin";
import { invitedBy, medalWall, wearMedal } from "./medals";

type Records = CheckinRecords & LibraryRecords;

/** What readers wear on the site, and what it takes: their level, the friends they have invited, what they have done. */
export const decor: Table<Records> = {
  users: {
    "GET /user/decor": ({ user }): Decor => ({
      titles,
      frames,
      title_key: user.title_key,
      frame_key: user.frame_key,
      name_effect: user.name_effect,
      tier: tierOf(user),
    }),
    "GET /user/medals": medalWall,
    "GET /user/referral": ({ site, user }) => referralOf(site, user),
  },
  writers: {
    "POST /user/decor/equip": putOn,
    "POST /user/medals/wear": wearMedal,
  },
};

const titles: Ornament[] = [
  ...memberLevelTitles.map(({ name }, tier) => ({ key: `t${tier + 1}`, name, tier, special: false })),
  { key: "tshare", name: "分享达人", tier: 0, special: true },
];
const frames: Ornament[] = [
  ...memberLevelTitles.map((_title, tier) => ({ key: `f${tier + 1}`, name: "", tier, special: false })),
  { key: "fsuper", name: "超级达人", tier: 0, special: true },
  { key: "fnoble", name: "贵族", tier: 0, special: true },
];

/** How many friends must have played, and what is then worn. */
const milestones: (Omit<Milestone, "awarded"> & { key: string })[] = [
  { key: "tshare", kind: "title_share", need: 3, display: "分享达人" },
  { key: "fsuper", kind: "frame_super", need: 10, display: "" },
  { key: "fnoble", kind: "frame_noble", need: 100, display: "" },
];

const kinds = [
  { name: "title", worn: "title_key", offered: titles },
  { name: "frame", worn: "frame_key", offered: frames },
  { name: "name_effect", worn: "name_effect", offered: nameEffects },
] as const;

function putOn({ site, user }: UserCall<Records>, fields: Fields): Record<string, string> {
  const kind = kinds.find(({ name }) => Object.hasOwn(fields, name));
  const wanted = kind?.offered.find(({ key }) => key === fields[kind.name]);
  if (!kind || !wanted) throw new ServiceRefusal("没有这件装扮。", 400);
  const milestone = milestones.find(({ key }) => key === wanted.key);
  const isUnlocked = milestone ? referralOf(site, user).qualified >= milestone.need : wanted.tier <= tierOf(user);
  if (!isUnlocked) throw new ServiceRefusal("还没有解锁这件装扮。", 400);
  user[kind.worn] = wanted.key;
  return { [kind.name]: wanted.key };
}

function referralOf(site: Records, user: User): Referral {
  const invited = invitedBy(site, user);
  const qualified = invited.filter(one => one.has_played).length;
  return {
    qualified,
    referrees: invited.length,
    rewards: qualified * FOR_AN_INVITED_FRIEND,
    milestones: milestones.map(({ kind, need, display }) => ({ kind, need, display, awarded: qualified >= need })),
  };
}
