import type { Book, Flags, Requirement, StoryNode } from "../contract/library";

const AUTHOR = "澜庭汐屿创作室";

type ChoiceRow = [label: string, to: string, effects?: Flags, requires?: Requirement];

function node(id: string, title: string, text: string, choices: ChoiceRow[], encounters: string[] = []): StoryNode {
  return {
    id,
    title,
    text,
    encounters,
    choices: choices.map(([label, to, effects, requires]) => ({
      label,
      to,
      ...(effects && { effects }),
      ...(requires && { requires }),
    })),
  };
}

const ending = (id: string, title: string, text: string): StoryNode => ({
  ...node(id, `结局 · ${title}`, text, []),
  ending: true,
});

const mistHarbor: Book = {
  id: "mist-harbor",
  version: 1,
  title: "雾港来信",
  author: AUTHOR,
  summary: "退信簿的第五行空着，一封信要送去灯已经熄灭的白礁。",
  cover: "./assets/mist-harbor.webp",
  tags: ["悬疑", "海港"],
  opening: "quay",
  art: "harbor",
  playerIdentity: "代班邮差",
  language: "简体中文",
  instructions: "按选项就能离线走到三个结局，连接模型以后也可以写下自己的行动。",
  allowRemix: true,
  flagLabels: { ticket: "铜版渡票", byBoat: "小艇渡海", tide: "低潮栈道" },
  panels: [
    { title: "随身物品", items: [{ key: "ticket", label: "铜版渡票" }] },
    {
      title: "渡海路线",
      items: [
        { key: "byBoat", label: "乘小艇" },
        { key: "tide", label: "走栈道" },
      ],
    },
  ],
  characters: [
    {
      id: "wen",
      name: "闻舟",
      description: "北堤的摆渡人，认得港里每个人的笔迹。话少，开船前总要先望一眼白礁。",
      shared: "你在北堤的浪里，替他拽住了一条快要漂走的小艇。",
    },
    {
      id: "lin",
      name: "林苇",
      description: "水文站的观测员，信潮位，不信传闻。答应过的时刻，从不晚一分钟。",
      shared: "她把低潮的时刻告诉你，又替你的手电换上新电池。",
    },
  ],
  nodes: [
    node(
      "quay",
      "雨停在四点十七分",
      "雨停时，码头的钟指着四点十七分。你替病倒的老邮差送今天最后一封信，信封是湿的，上面只写着：白礁，掌灯人。\n\n可白礁的灯，去年冬天就灭了。",
      [
        ["去北堤，扶住小艇", "boat"],
        ["循着潮尺，去找水文站", "station"],
        ["先翻邮局的退信簿", "ledger"],
      ],
    ),
    node(
      "ledger",
      "空白的第五行",
      "同一个地址，你在退信簿里找到四次。第五行是空的，纸面摸上去发涩，像晒干的盐。\n\n簿子里夹着一张铜版渡票，背面刻着「白礁，第五班」。",
      [
        ["带着渡票去北堤", "boat", { ticket: true }],
        ["请水文站查今夜潮位", "station", { ticket: true }],
      ],
    ),
    node(
      "boat",
      "北堤的摆渡人",
      "北堤浪急，你替摆渡人闻舟拽住了快要漂走的小艇。他把信封凑近船灯，只看字迹，不看名字。\n\n他说：「第五班船不看钟，白礁的灯亮了才走。」",
      [
        ["请闻舟撑船去白礁", "lamp", { byBoat: true }],
        ["去水文站确认低潮", "station"],
      ],
      ["wen"],
    ),
    node(
      "station",
      "蓝纸上的潮线",
      "自记笔在蓝纸上画出一道比往年都低的潮线。林苇用指甲在线下划了一道：「今晚九点，栈道露出来，四十分钟。」\n\n她没有问你去白礁做什么，只替你的手电换了新电池。",
      [
        ["等潮退后踏上栈道", "lamp", { tide: true }],
        ["沿堤回到摆渡人的船边", "boat"],
      ],
      ["lin"],
    ),
    node(
      "lamp",
      "掌灯人的门牌",
      "灯房的门牌上没有姓名，只有一句：「谁来点灯，谁就是掌灯人。」那封信原来是寄给你的。\n\n信里有十二个名字，都是去年冬天漂到外岛的人。他们平安，只等岸上知道。",
      [
        ["点亮航灯，为名单上的人报平安", "dawn"],
        ["把名单带回邮局，逐户投递", "letters"],
        ["用铜版渡票敲响灯房的旧钟", "bell", undefined, "ticket"],
      ],
    ),
    ending(
      "dawn",
      "岸上有光",
      "你守着灯，一夜没有让它灭。天亮前，外岛生起了火，一共十二处，像点名时有人答到。\n\n北堤上站满了人，谁也没有说话。后来有人打开自家的窗灯，没有再关。",
    ),
    ending(
      "letters",
      "十二封回信",
      "你按名单敲了十二扇门。有人先擦干手才接过纸条，有人请你念了两遍，念完才想起灶上的水。\n\n第二天，邮筒里有十二封寄往外岛的信。退信簿的第五行，你写上：已送达。",
    ),
    ending(
      "bell",
      "第五班船",
      "铜票敲在旧钟上，声音不响，却传得很远。雾里驶来一条空船，船舷漆着「五」，舱里叠着十二件干衣服。\n\n你上了船。天亮时船回到北堤，岸上的人数了三遍，都是十三个。",
    ),
  ],
};

const mountainLibrary: Book = {
  id: "mountain-library",
  version: 1,
  title: "山中有座旧书楼",
  author: AUTHOR,
  summary: "旧书楼里的地名快没有人念了，山路也跟着淡下去。",
  cover: "./assets/observatory.webp",
  tags: ["东方幻想", "寻访"],
  opening: "gate",
  art: "mountain",
  playerIdentity: "抄书人",
  characters: [
    {
      id: "rong",
      name: "榕婆婆",
      description: "旧书楼的守册人，记得山里每个地名最后一次被人叫起是哪一天。",
      shared: "她请你念出一个没人再念的地名，和你一起看着石阶从雾里露出来。",
    },
  ],
  nodes: [
    node(
      "gate",
      "春雨敲门",
      "春雨把山路泡软了，旧书楼的门楣沉下一寸，门缝里透出灯光和磨墨声。你放下背来的纸，门里的人说：「推不开就抬。山给人让路，也是这样让的。」",
      [
        ["敲门，帮守册人抬起门楣", "guest"],
        ["绕到背阴处的石碑", "stone"],
      ],
    ),
    node(
      "guest",
      "书中一座山",
      "榕婆婆翻开地名册，一页一座山，好些名字已经没人念了。她请你挑一个念出声，窗外的雾就让开一点，露出一段石阶。她说：「名字有人叫，路才认得回来。」",
      [
        ["抄一份地名册给山下学堂", "copy"],
        ["在山口立一块路牌", "path"],
      ],
      ["rong"],
    ),
    node(
      "stone",
      "生苔的界石",
      "碑上的苔厚得像旧棉被。你用袖口擦出半个字，是「归」，另一半陷在土里。碑后盖着落叶的地方原来是石阶，一直通到书楼的后窗。",
      [
        ["顺着石阶去问守册人", "guest"],
        ["清出石阶，刻上旧名", "path"],
      ],
    ),
    ending(
      "copy",
      "书声回山",
      "你抄了三夜，把地名册送到山下学堂。孩子们当生字念，念一个，山里就应一声。念完最后一个，榕婆婆合上书楼的窗，说今晚可以早睡了。",
    ),
    ending(
      "path",
      "石阶有名",
      "你把旧名一笔一笔刻在山口的石头上。第二天清早，有个挑担的人停下来认字，认出是祖母说过的村子，便换了个肩，顺着石阶上去了。",
    ),
  ],
};

const lastStarTrain: Book = {
  id: "last-star-train",
  version: 1,
  title: "星河末班车",
  author: AUTHOR,
  summary: "末班车的下一站停用了十一年，车上却还有人没到站。",
  cover: "./assets/dunes.webp",
  tags: ["科幻", "旅途"],
  opening: "arrival",
  art: "space",
  playerIdentity: "随车检票员",
  characters: [
    {
      id: "lu",
      name: "陆零",
      description: "末班车的机师，耳朵比仪表先听出毛病。",
      shared: "你们拆开七排靠窗的座椅，让一段停了很久的声音重新转起来。",
    },
  ],
  nodes: [
    node(
      "arrival",
      "下一站，折光环",
      "末班车只剩一位乘客，却不在座位上。七排靠窗，座椅还温着，车票夹在扶手缝里。广播报站：下一站，折光环。你记得很清楚，那一站停用十一年了。",
      [
        ["找机师检修座椅", "engine"],
        ["直接读取车票背面的磁迹", "signal"],
      ],
    ),
    node(
      "engine",
      "一根铅笔的长度",
      "你举着灯，看机师陆零拆开座椅。夹层里有盘录音带，被一根铅笔顶住，长短正好。「有人怕它自己倒回去。」他抽走铅笔，带子转起来，是个孩子：「到站了，记得叫我。」",
      [
        ["一起把问候送到折光环", "home"],
        ["把声音存进线路档案", "archive"],
      ],
      ["lu"],
    ),
    node(
      "signal",
      "磁迹里的晚安",
      "磁迹里不是票价，是一段旧广播。折光环的站务员替晚归的人一个个道晚安，念到最后一个名字，你听见他停了停：「这位还没到，灯先留着。」",
      [
        ["让车站重新亮一次灯", "home"],
        ["把广播保存进档案", "archive"],
      ],
    ),
    ending(
      "home",
      "到站",
      "折光环的灯一盏接一盏，亮到月台尽头。车停了四十秒，没有人上下，七排靠窗的座椅却慢慢凉了下来。你在那张车票上剪了一个孔：已到站。",
    ),
    ending(
      "archive",
      "留声",
      "你把那段声音存进线路档案，编号是今天的日期。后来每趟末班车经过折光环，广播都会空出四秒。新来的检票员问起，你说：「留给还没到的人。」",
    ),
  ],
};

/** The worlds that a fresh library starts with. Whoever changes one works on a copy. */
export const seedBooks: Book[] = [mistHarbor, mountainLibrary, lastStarTrain];
