// How to tell the names of people who stand in no cast.

const surnames =
  "赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜谢邹喻柏窦章云苏潘葛奚范彭郎鲁韦昌马苗凤花方俞任袁柳鲍史唐费薛雷贺倪汤滕殷罗毕郝安常傅卞齐康伍余顾孟平黄穆萧尹姚邵湛汪祁毛禹狄贝明臧计伏戴谈宋庞熊纪舒屈项祝董梁杜阮蓝闵席季贾路江童颜郭梅林钟徐邱骆高夏蔡田樊胡凌霍虞万柯卢莫石崔龚程陆翁段巫卓申韩白叶司黎薄燕闻楚洛程";
/** In "周野没告诉你" and "遇见周野时" they don't belong to the name. */
const behindName = "(?:[地没不还就只都先再仍竟倒总会能便也很忙急他她它你我这那谁时前]|(?<![皇太秀])[后才])";
const chineseName = `(欧阳|上官|司马|诸葛|慕容|南宫|[${surnames}])\\p{Script=Han}(?:(?!${behindName})\\p{Script=Han})?`;
const wholeChineseName = new RegExp(`^${chineseName}$`, "u");
const leadingChineseName = new RegExp(`^${chineseName}(?=[时后]?(?:$|[\\s，。！？；、“”「」]))`, "u");
const englishName = /^[A-Z][A-Za-z'’-]{1,24}(?: [A-Z][A-Za-z'’-]{1,24})?$/;

/** The name that a piece of text is, or begins with. */
export function nameIn(piece: string, place: "whole" | "start"): string | null {
  const name = (place === "whole" ? wholeChineseName : leadingChineseName).exec(piece)?.[0];
  if (name) return notInName.test(name) || notNames.has(name) || thing.test(name) ? null : name;
  return englishName.test(piece) && !piece.split(" ").some(word => notNames.has(word)) ? piece : null;
}

/** The surname of a whole Chinese name. */
export const surnameOf = (name: string): string | undefined => wholeChineseName.exec(name)?.[1];

const notInName = /[的了是给已被把向在和却又正对]/;

/** Places and things, by a last character that hardly any given name ends in; also with a place beside or in them. */
const thing =
  /[礁岛港湾滩堤坝洞坑井阶碑牌像板砖瓦墙壁门窗屋室厅馆店铺塔庙寺墓坟站场院街巷村船艇舱车桌椅凳柜箱盒袋杯碗盘壶瓶罐锅匙灯烛票毯纸壳边旁外上下面角层丛堆片块们][上下里中内外前后旁边]?$(?<!老板|掌柜|员外)/;

/** Other words that begin like a name. */
const notNames = new Set(
  (
    "东西 门口 林中 江水 白纸 白天 夜里 午夜 石头 路口 叶子 方才 见到 清晨 救下 " +
    "顾客 常客 路人 何人 许多 任何 何处 何物 周围 周遭 方向 万物 " +
    "路标 石柱 石桥 陆桥 石楼 钟楼 高楼 江楼 石亭 石房 平房 石器 石棺 石墩 石窟 石子 石林 石狮 " +
    "林子 柏树 杨树 柳树 梅树 花树 林木 柏木 柳林 柏林 石崖 白崖 石坡 江岸 石岸 石洲 江心 河水 高地 平地 林地 陆地 " +
    "平原 高原 平台 高台 石台 高山 江山 江河 黄河 花园 花圃 花坛 花朵 花瓣 花束 花环 梅花 石花 白花 花草 " +
    "马路 马匹 马蹄 马背 白马 黄马 黄牛 金鱼 白鱼 黄鱼 白鸟 白鹭 白鹤 白鹿 白狐 白兔 孔雀 云雀 燕子 燕窝 骆驼 " +
    "王座 王冠 王国 王城 王宫 石城 金币 金属 黄金 白金 白银 黄铜 金刀 马刀 项链 明珠 陶器 毛衣 白衣 毛巾 毛笔 白布 钟表 " +
    "云雾 薄雾 白雾 云朵 白云 白雪 薄冰 黄沙 白沙 黄昏 明月 夏天 明天 蓝天 季节 雷电 雷雨 雷声 钟声 金光 白光 余光 " +
    "黄酒 白酒 梅酒 颜色 金色 白色 黄色 方法 计划 项目 纪念 " +
    "严肃 严厉 严格 严重 郑重 明确 明明 平静 平时 平日 平常 安全 高声 高兴 毕竟 常常 常年 尤其 许久 路过 陆续 胡乱 " +
    "万分 万一 万万 何必 何不 何曾 何时 何以 何况 莫非 周末 周日 明日 明年 许多人 任何人 " +
    "He She It They We Who This That Someone Somebody Everyone Everybody Nobody Nothing Something " +
    "Then When While After Before And But So As If Once Later Finally Suddenly Yesterday Today"
  ).split(" "),
);
