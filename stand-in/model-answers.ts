import { crc32, deflateSync } from "node:zlib";

/** A quiet passage that goes with what was asked: the same question gets the same answer. */
export function story(prompt: string): string {
  if (prompt.trim() === "Reply with OK.") return "OK.";
  const seed = crc32(prompt);
  return [beginnings, encounters, endings]
    .map((passages, place) => passages[Math.floor(seed / passages.length ** place) % passages.length])
    .join("\n\n");
}

/** What somebody says who was told to be brief. */
export const remark = (prompt: string): string => remarks[crc32(prompt) % remarks.length] ?? "";

const remarks = [
  "你说这句话的时候，停了一下。停的那一下，才是你想问的吧？",
  "先坐。话凉了还能热，人走了，就得等下回。",
  "这事我记着呢。上回你也是这么开头的，后来说的是另一件。",
  "不急。你先告诉我，今天路上看见了什么？越小的事越好。",
  "我信你。\n\n不过下次早点来，有些话天黑以后说，容易当真。",
  "有一回我也这么想，想了一整夜。天亮时雨停了，我就把它忘了。你别学我。",
  "换了别人问，我就说不知道。你问，我再想想。",
  "嗯。你往下说，我听着。",
];

const beginnings = [
  "雨是在你开口之后才停的。檐角还挂着最后几滴水，落得很慢，像有人在暗处数着什么。你站了一会儿，等自己的呼吸也慢下来，才觉出四周比方才更静，静得能听见灯芯轻轻一响。",
  "你照着心里的念头做了。没有人拦你，也没有人应声，只有风从门缝里挤进来，把桌上的纸页掀起一角，又轻轻放下。那一瞬间，你觉得这个地方像是认得你。",
  "天色暗得比你预料的早。远处的水面收起最后一点光，岸边的人家陆续点了灯，一盏，又一盏，隔着薄雾，像是谁随手写下、又不肯写完的句子。",
  "做完这件事，你才发现手心里全是汗。墙上的旧钟走了几步，又停住，仿佛也在斟酌该怎样回答。空气里有潮湿的木头味，还有一点说不清来处的茶香。",
  "脚下的木板响了一声，随后一切归于安静。你没有急着往前，只让目光沿着墙根慢慢移过去：一把收好的伞，半截蜡烛，还有一行被人用指甲划掉的字。",
  "雾从河上漫过来，先淹没了桥，再淹没了桥头的石狮。你刚才的举动在雾里没有激起什么回声，只有很远的地方，一只船轻轻碰了碰岸。",
];

const encounters = [
  "有人在你身后停下脚步。那人没有看你的脸，只把一封信递过来，信封的边已经磨得发白。「它在这里等了很久，」他说，「比我记得的还要久。」你接过信，指尖触到纸面，竟是温的。",
  "你这才注意到窗台下的旧木匣，它没有上锁。盖子掀开，里面只有一枚铜钥匙和一张叠得很小的地图。折痕处的墨已经淡了，可最靠边的地方，有人新添了一个小小的圆圈。",
  "一个孩子从拐角跑过来，怀里抱着一盏没点着的灯笼。她仰头看了你片刻，像在确认什么，然后认真地说：「你来晚了一点，不过还来得及。」说完又跑开，脚步声很快就听不见了。",
  "守在那里的老人抬起眼睛，把手里的茶往你这边推了推。茶已经凉了，杯底沉着一片完整的叶子。他说从前也有人做过同样的事，那人后来留下一句话，却没有留下名字。",
  "你听见有人在哼一支曲子，调子断断续续，总在同一个地方停住，像是忘了，又像是不愿唱下去。你循着声音望过去，只看见一扇半开的窗，窗纸上映着一个低头写字的影子。",
  "角落里的镜子蒙着一层灰。你用袖口擦出巴掌大的一块，镜中的人和你做着同样的动作，却比你慢了半拍。等你放下手，她仍望着你，嘴唇动了动，说的像是一个地名。",
];

const endings = [
  "你没有立刻作出决定。前面的路分成两条，一条亮着灯，一条没有；而你隐约觉得，真正在等你的，未必是亮着的那一条。",
  "四周重新安静下来。接下来的一步得由你自己迈出，早一点或晚一点都可以，只是有些门不会一直开着。",
  "不远处有什么轻轻响了一下，像门闩，又像一声咳嗽。你屏住呼吸。这一次，那声音没有再走远。",
  "你把这一切记在心里，像把一枚石子放进口袋。它很轻，可你知道，往后每走一步，都会听见它碰着别的什么，发出细小的声响。",
  "你想问的话还有许多，最后只问了最短的一句。回答来得很慢，慢到你几乎以为不会有了：「往高处走，到看得见海的地方，再回头。」",
  "夜还很长。你理了理衣襟，决定先弄清一件小事：刚才那扇门，究竟是谁替你打开的。",
];

/** A dusk sky as PNG; its colours go with the description. */
export function picture(prompt: string): Buffer {
  const [width, height] = [480, 320];
  const seed = crc32(prompt);
  const top = [20 + (seed % 30), 26 + ((seed >>> 8) % 30), 60 + ((seed >>> 16) % 40)];
  const horizon = [190 + (seed % 50), 130 + ((seed >>> 8) % 50), 110 + ((seed >>> 16) % 50)];
  const rows = Buffer.alloc(height * (1 + width * 3));
  for (let y = 0; y < height; y++) {
    const share = (y / height) ** 2;
    const colour = top.map((from, channel) => from + ((horizon[channel] ?? from) - from) * share);
    // Each row begins with its filter type, here none.
    rows.fill(Buffer.from(colour), y * (1 + width * 3) + 1, (y + 1) * (1 + width * 3));
  }
  const size = Buffer.alloc(13);
  size.writeUInt32BE(width, 0);
  size.writeUInt32BE(height, 4);
  // Eight bits in each of three channels.
  size.set([8, 2], 8);
  const signature = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
  return Buffer.concat([
    signature,
    pngChunk("IHDR", size),
    pngChunk("IDAT", deflateSync(rows)),
    // Real pictures are so large that the library keeps them beside its records.
    pngChunk("tEXt", Buffer.alloc(6000, `Comment\0${prompt}`)),
    pngChunk("IEND", Buffer.alloc(0)),
  ]);
}

function pngChunk(name: string, data: Buffer): Buffer {
  const body = Buffer.concat([Buffer.from(name), data]);
  const chunk = Buffer.alloc(body.length + 8);
  chunk.writeUInt32BE(data.length, 0);
  chunk.set(body, 4);
  chunk.writeUInt32BE(crc32(body), body.length + 4);
  return chunk;
}

/** Of a voice that takes its time, so that there is something to pause. */
const SIGNS_IN_A_SECOND = 4.5;
/** Low enough that the longest text fits into a small file. */
const SAMPLE_RATE = 4000;

/** Speaks a text as a hum with one tone for each sign, as long as it would take to say it; WAV. */
export function sound(text: string): Buffer {
  const signs = [...(text || "嗯")];
  const length = Math.round(SAMPLE_RATE / SIGNS_IN_A_SECOND);
  const samples = signs.length * length;
  // What follows the head is of even length.
  const file = Buffer.alloc(44 + samples + (samples & 1), 128);
  file.write("RIFF", 0);
  file.writeUInt32LE(file.length - 8, 4);
  file.write("WAVEfmt ", 8);
  file.writeUInt32LE(16, 16);
  // Uncompressed, one channel, one byte for each sample.
  file.writeUInt16LE(1, 20);
  file.writeUInt16LE(1, 22);
  file.writeUInt32LE(SAMPLE_RATE, 24);
  file.writeUInt32LE(SAMPLE_RATE, 28);
  file.writeUInt16LE(1, 32);
  file.writeUInt16LE(8, 34);
  file.write("data", 36);
  file.writeUInt32LE(samples, 40);
  signs.forEach((sign, place) => {
    if (!/[\p{L}\d]/u.test(sign)) return;
    const tone = 150 + ((sign.codePointAt(0) ?? 0) % 8) * 15;
    for (let at = 0; at < length; at++) {
      const loudness = 36 * Math.sin((Math.PI * at) / length);
      file[44 + place * length + at] = 128 + Math.round(loudness * Math.sin((2 * Math.PI * tone * at) / SAMPLE_RATE));
    }
  });
  return file;
}

/** An empty scene as GLB. */
export function figure(): Buffer {
  const scene = JSON.stringify({ asset: { version: "2.0" }, scene: 0, scenes: [{ name: "角色形象" }] });
  // A chunk's length is a multiple of four, filled up with blanks.
  const json = Buffer.from(scene + " ".repeat(-Buffer.byteLength(scene) & 3));
  const file = Buffer.alloc(20 + json.length);
  file.write("glTF", 0);
  file.writeUInt32LE(2, 4);
  file.writeUInt32LE(file.length, 8);
  file.writeUInt32LE(json.length, 12);
  file.write("JSON", 16);
  file.set(json, 20);
  return file;
}
