/*
 * Answers a request to retell a sample passage from a fixed map of second wordings, without
 * calling a service. The result depends only on the arguments, the seed books and that map, whose
 * keys join book id and node id with a slash. A text comes back only while both the book and the
 * passage still match the seed; otherwise the caller gets null.
 */
import type { Book, StoryNode } from "../contract/library";
import { seedBooks } from "./seed";

/** Another telling of every passage of the sample worlds, by world and node. */
const retellings = new Map(
  Object.entries({
    "mist-harbor/quay":
      "四点十七分，雨忽然收住。替班的第一天，邮包里剩下最后一封信，纸角还在滴水。\n\n你念出地址：白礁，掌灯人。码头上的人都晓得，那盏灯从去年冬天起就没有亮过。",
    "mist-harbor/ledger":
      "你在退信簿里找到那个地址，退了四次，盖着四个戳。第五行没有字，只有一片干透的水痕，尝得出咸味。\n\n合上簿子时，一张铜版渡票滑出来，背面刻着「白礁，第五班」。",
    "mist-harbor/boat":
      "缆绳滑脱了，你抢上一步，替北堤的闻舟把小艇拽了回来。他谢过你，把信举到船灯下认笔迹。\n\n「去白礁？」他望着那片黑，「第五班船不按钟点，要等灯亮。」",
    "mist-harbor/station":
      "笔尖沙沙走过蓝纸，今夜的潮线落得比哪一年都低。林苇算给你听：「九点起，栈道出水，只有四十分钟。」\n\n她替你的手电换上新电池，别的什么也没有问。",
    "mist-harbor/lamp":
      "你擦干净灯房的门牌，上面不是姓名，是一句话：「谁来点灯，谁就是掌灯人。」你这才明白，信该由自己来拆。\n\n十二个名字，一行一个。去年冬天漂到外岛，人都还在，只是没法告诉岸上。",
    "mist-harbor/dawn":
      "灯一亮，你就没有离开过。后半夜，外岛上有人生起火来，你数了数，十二处，一处不少。\n\n天色发白，北堤上的人还没有散。不知谁家先开了窗灯，从此夜夜留着。",
    "mist-harbor/letters":
      "十二户人家，你走到天黑。有人手是湿的，不敢接；有人接过去又还给你，请你再念一遍。\n\n隔天一早，邮筒里多了十二封信，都寄往外岛。你翻开退信簿，在第五行写下「已送达」。",
    "mist-harbor/bell":
      "你用铜票叩响旧钟，只一下，雾里便有了船影。船上没有人，舷边漆着「五」，舱里叠好的干衣服一共十二件。\n\n你跟着船去了一夜。清晨靠上北堤，岸上的人点了三遍：十三个。",
    "mountain-library/gate":
      "雨下得细，山路一踩一个坑。沉下来的门楣压住了旧书楼的门，里头亮着灯，有人在磨墨。听见你放下纸，那人说：「别推，往上抬。山让路也是这样。」",
    "mountain-library/guest":
      "地名册很厚，榕婆婆翻得很慢，许多名字她也多年没听人说起。你挑了一座山念出来，窗外的雾退后几步，石阶露了出来。她说：「有人叫，路就记得回来。」",
    "mountain-library/stone":
      "你蹲在石碑前，用袖口一点点擦开青苔，先认出半个「归」字，余下的埋在土里。再往后拨开落叶，底下竟是台阶，一级一级，朝书楼的后窗去了。",
    "mountain-library/copy":
      "三个晚上，你抄完了整本地名册。山下学堂拿它当识字课本，孩子们念一声，山里回一声。最后一声落下，榕婆婆关好书楼的窗，说今晚不用再等了。",
    "mountain-library/path":
      "你刻好旧名，石头立在山口，笔画里还留着粉末。清早有人挑担路过，站着认了半天，说这是祖母的村子。他换过肩，沿石阶往上走，没有回头。",
    "last-star-train/arrival":
      "报站声响了：下一站，折光环。可你手里的线路图上，那一站停用了十一年。七排靠窗本该有最后一位乘客，座椅是温的，人不在，只有车票夹在扶手缝里。",
    "last-star-train/engine":
      "座椅拆开，里面藏着一盘录音带，一根铅笔不长不短地顶着它。陆零说，这是有人怕它倒回去。他把铅笔递给你，带子转了，是个孩子：「到站了，记得叫我。」",
    "last-star-train/signal":
      "你把车票贴近读卡器，听见的不是数字，是折光环从前的广播。站务员挨个向晚归的人道晚安，名单快念完时，他顿了一下：「还有一位没到，灯先留着。」",
    "last-star-train/home":
      "车还没停稳，折光环的灯已经亮到了月台那头。四十秒，车门开了又关，不见人影，只有七排靠窗的座椅一点点凉下去。你给那张票剪了孔，算它到站。",
    "last-star-train/archive":
      "那段声音进了线路档案，你用今天的日期给它编号。从此末班车驶过折光环，广播总要静上四秒。有新来的检票员问，你告诉他：「那是留给还没到的人的。」",
  }),
);

/** Tells a passage of a sample world anew; told twice, it is the author's text again. */
export function offlineRetelling(book: Book, node: StoryNode | undefined, previousText: string): string | null {
  const world = seedBooks.find(one => one.id === book.id);
  // The id alone does not prove that this is the sample. Versions are compared as text, so 1 and
  // "1" are equal. The constant also lets TypeScript treat world as defined after the guard.
  const isUnchanged = world && String(world.version) === String(book.version) && world.author === book.author;
  if (!node || !isUnchanged) return null;
  const retelling = retellings.get(`${book.id}/${node.id}`);
  const passage = world.nodes.find(one => one.id === node.id);
  // Comparing with the seed text catches a passage edited under an unchanged version, which the
  // stored wording might no longer fit.
  if (!retelling || !passage || passage.text !== node.text) return null;
  // Only a previous text equal to the retelling brings back the seed text, so repeated requests
  // alternate without a counter.
  return previousText === retelling ? passage.text : retelling;
}
