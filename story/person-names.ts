// How to tell the names of people who stand in no cast.

const surnames =
  "赵钱孙李周吴郑王冯陈褚卫蒋沈韩杨朱秦尤许何吕施张孔曹严华金魏陶姜谢邹喻柏窦章云苏潘葛奚范彭郎鲁韦昌马苗凤花方俞任袁柳鲍史唐费薛雷贺倪汤滕殷罗毕郝安常傅卞齐康伍余顾孟平黄穆萧尹姚邵湛汪祁毛禹狄贝明臧计伏戴谈宋庞熊纪舒屈项祝董梁杜阮蓝闵席季贾路江童颜郭梅林钟徐邱骆高夏蔡田樊胡凌霍虞万柯卢莫石崔龚程陆翁段巫卓申韩白叶司黎薄燕闻楚洛程刘邓廖谭侯丁阎" +
  "趙錢孫鄭馮陳衛蔣韓楊許呂張嚴華謝鄒竇雲蘇魯韋馬鳳鮑費賀湯羅畢齊顧黃蕭貝計談龐紀項藍閔賈顏鍾駱萬盧陸龔葉聞劉鄧譚閻";
/** In "周野没告诉你" and "遇见周野时" they don't belong to the name. */
const behindName =
  "(?:[地没不还就只都先再仍竟倒总会能便也很忙急他她它你我这那谁时前沒還總會這誰時]|(?<![皇太秀])[后後才])";
const chineseName = `(欧阳|上官|司马|诸葛|慕容|南宫|歐陽|司馬|諸葛|南宮|[${surnames}])\\p{Script=Han}(?:(?!${behindName})\\p{Script=Han})?`;
const wholeChineseName = new RegExp(`^${chineseName}$`, "u");
const leadingChineseName = new RegExp(`^${chineseName}(?=[时后時後]?(?:$|[\\s，。！？；、“”「」]))`, "u");
const englishName = /^[A-Z][A-Za-z'’-]{1,24}(?: [A-Z][A-Za-z'’-]{1,24})?$/;

/** The name that a piece of text is, or begins with. */
export function nameIn(piece: string, place: "whole" | "start"): string | null {
  const name = (place === "whole" ? wholeChineseName : leadingChineseName).exec(piece)?.[0];
  if (name) return notInName.test(name) || notNames.has(name) || thing.test(name) || isWord(name) ? null : name;
  return englishName.test(piece) && !piece.split(" ").some(word => notNames.has(word)) ? piece : null;
}

/** The surname of a whole Chinese name. */
export const surnameOf = (name: string): string | undefined => wholeChineseName.exec(name)?.[1];

const notInName = /[的了是给已被把向在和却又正对給卻對]/;

/** Places and things, by a last character that hardly any given name ends in; also with a place beside or in them. */
const thing =
  /[礁岛港湾滩堤桥崖坝洞坑井阶碑牌像砖瓦墙壁门窗屋室厅馆店铺塔庙寺墓坟站场院街巷村船艇舱车桌椅凳箱盒袋杯碗盘壶瓶罐锅匙灯烛票毯纸壳边旁上下面角层丛堆片块们島灣橋牆門廳館廟墳場艙車盤壺鍋燈燭紙殼邊層叢塊們][上下里中内外前后旁边]?$/;

const words = new Intl.Segmenter("zh", { granularity: "word" });

/** A dictionary has 明显, 司机 and 任务, which begin like a name. Its words of three signs are people, such as 苏东坡. */
const isWord = (name: string): boolean =>
  name.length === 2 && !famous.has(name) && [...words.segment(name)].length === 1;

/** Whom it has among them: people of older times, and some whose names novels like. */
const famous = new Set(
  (
    "孙武 孙膑 孙策 孙权 周瑜 鲁肃 黄忠 张飞 曹操 曹丕 曹植 吕布 袁绍 袁术 孔丘 孔明 孔融 屈原 范蠡 鲁班 苏秦 毛遂 韩非 李斯 " +
    "陈胜 吴广 项羽 虞姬 韩信 萧何 吕后 卫青 张骞 苏武 王莽 杨坚 李渊 李密 魏征 李白 杜甫 王维 韩愈 李煜 苏轼 苏辙 陆游 秦桧 朱熹 " +
    "秦王 楚王 燕王 吴王 唐僧 陆离 凌霄 凌云"
  ).split(" "),
);

/** Others that none has. */
const notNames = new Set(
  (
    "林中 何物 石楼 江楼 石亭 石房 石坡 石岸 石洲 马匹 白马 黄马 黄牛 白鹿 金刀 白雾 云朵 黄沙 钟声 许久 许多人 任何人 許多人 黃馬 白霧 " +
    "He She It They We Who This That Someone Somebody Everyone Everybody Nobody Nothing Something " +
    "Then When While After Before And But So As If Once Later Finally Suddenly Yesterday Today"
  ).split(" "),
);
