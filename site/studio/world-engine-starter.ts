/** Where to begin a world that grows under fixed rules while it is played, on a game's screen. No page offers it yet. */

interface ScreenComponent {
  visible: boolean;
  label: string;
  action: "none" | "open_panel" | "builtin" | "focus_input" | "save";
  /** The panel that opens, or what is sent. */
  target: string;
  opacity: number;
  variant: "glass" | "minimal" | "outline" | "solid";
}

/** The author may draw the status bar anew; a name in double braces stands for its value. */
interface StatusBar extends ScreenComponent {
  custom_html: string;
  custom_css: string;
  custom_js: string;
}

/** Outlines on a canvas of 24 by 24 units, drawn in strokes. */
export const gameIcons = {
  map: '<path d="m3 6 6-2 6 2 6-2v14l-6 2-6-2-6 2z"/><path d="M9 4v14"/><path d="M15 6v14"/>',
  pack: '<path d="M5 21V10a7 7 0 0 1 14 0v11z"/><path d="M9.5 3.5a2.5 2.5 0 0 1 5 0"/><rect x="8.5" y="13" width="7" height="4.5" rx="1"/>',
  quest: '<path d="M6 21V4"/><path d="M6 4h13l-3 4.5 3 4.5H6"/>',
  equip: '<path d="M20 4h-4.5L7 12.5l4.5 4.5L20 8.5z"/><path d="m5 12.5 6.5 6.5"/><path d="M8 15.5 3.5 20"/>',
  camp: '<path d="M12 5 3 20h18z"/><path d="m10.5 2.5 1.5 2.5 1.5-2.5"/><path d="m9 20 3-6 3 6"/>',
  settings:
    '<circle cx="12" cy="12" r="6.5"/><circle cx="12" cy="12" r="2.5"/><path d="M12 2.5v3m0 13v3M2.5 12h3m13 0h3M5.3 5.3l2.1 2.1m9.2 9.2 2.1 2.1M5.3 18.7l2.1-2.1m9.2-9.2 2.1-2.1"/>',
  compass: '<circle cx="12" cy="12" r="9"/><path d="m15.5 8.5-2 5-5 2 2-5z"/>',
  spark: '<path d="M12 3c.8 5.2 3.8 8.2 9 9-5.2.8-8.2 3.8-9 9-.8-5.2-3.8-8.2-9-9 5.2-.8 8.2-3.8 9-9z"/>',
  save: '<path d="M5 3h11l5 5v11a2 2 0 0 1-2 2H5a2 2 0 0 1-2-2V5a2 2 0 0 1 2-2z"/><path d="M8 3v5h7V3"/><rect x="7" y="13" width="10" height="8"/>',
  send: '<path d="m21 3-7 18-4-7-7-4z"/><path d="M21 3 10 14"/>',
  build: '<path d="m13 8-8.5 8.5a2.1 2.1 0 0 0 3 3L16 11"/><path d="m10 5 3-2 8 8-2.5 2.5z"/>',
  play: '<path d="M8 5v14l11-7z" fill="currentColor"/>',
  layers: '<path d="m12 3 9 4.5-9 4.5-9-4.5z"/><path d="m3 12 9 4.5 9-4.5"/><path d="m3 16.5 9 4.5 9-4.5"/>',
  branch:
    '<circle cx="6" cy="5" r="2"/><circle cx="6" cy="19" r="2"/><circle cx="18" cy="8" r="2"/><path d="M6 7v10"/><path d="M18 10c0 4.5-12 2-12 7"/>',
  sliders: '<path d="M4 7h9m4 0h3M4 17h3m4 0h9"/><circle cx="15" cy="7" r="2"/><circle cx="9" cy="17" r="2"/>',
  layout:
    '<rect x="3" y="4" width="18" height="16" rx="2"/><path d="M3 9h18M9 9v11"/><circle cx="6" cy="6.5" r=".9" fill="currentColor"/>',
  code: '<path d="m8 7-5 5 5 5"/><path d="m16 7 5 5-5 5"/><path d="m14 5-4 14"/>',
  close: '<path d="m6 6 12 12"/><path d="M18 6 6 18"/>',
  arrow: '<path d="M4 12h16"/><path d="m14 6 6 6-6 6"/>',
  coins:
    '<ellipse cx="9.5" cy="6.5" rx="6.5" ry="3"/><path d="M3 6.5V12c0 1.7 2.9 3 6.5 3"/><path d="M16 6.5V9"/><circle cx="16" cy="15.5" r="5"/>',
};

const component = (
  label: string,
  action: ScreenComponent["action"],
  target: string,
  variant: ScreenComponent["variant"] = "glass",
  opacity = 1,
): ScreenComponent => ({ visible: true, label, action, target, opacity, variant });

const hud: StatusBar = { ...component("状态顶栏", "none", ""), custom_html: "", custom_css: "", custom_js: "" };

/** How the game's screen looks before its author changes anything. */
const gameScreen = {
  preset: "cinematic",
  accent: "#d4bd78",
  layout: {
    hud_height: 78,
    narrative_height: 252,
    narrative_max_width: 1180,
    narrative_side_gap: 20,
    tool_width: 78,
    tool_height: 48,
    quest_width: 245,
    quick_slot_size: 44,
    panel_width: 860,
    panel_padding: 28,
    corner_radius: 16,
    glass_blur: 16,
    overlay_opacity: 0.91,
    font_scale: 1,
  },
  components: {
    hud,
    location: component("地点信息", "none", "", "minimal"),
    meters: component("资源状态", "open_panel", "status", "minimal"),
    tool_map: component("地图", "open_panel", "map"),
    tool_pack: component("背包", "open_panel", "pack"),
    tool_quest: component("任务", "open_panel", "quest"),
    tool_equip: component("装备", "open_panel", "equip"),
    tool_camp: component("营地", "open_panel", "camp"),
    tool_settings: component("设置", "open_panel", "settings"),
    quest_tracker: component("当前追踪", "open_panel", "quest"),
    quickbar: component("快捷栏", "builtin", "{{item}}"),
    narrative: component("叙事交互", "focus_input", ""),
    scene_caption: component("场景信息", "none", "", "minimal", 0.9),
    hotspots: component("场景交互", "builtin", "{{action}}"),
    save_button: component("存档", "save", "", "outline"),
    send_button: component("发送", "builtin", "{{input}}", "solid"),
  },
  custom_css: "",
};

type Terrain = "harbor" | "town" | "forest" | "plains" | "hills" | "coast" | "swamp" | "mountain" | "ruins" | "dungeon";

/** Which kinds of terrain may lie beside each other. */
const terrainRules: Record<Terrain, Terrain[]> = {
  harbor: ["town", "coast", "forest", "hills"],
  town: ["harbor", "plains", "forest", "hills"],
  forest: ["town", "plains", "hills", "swamp", "dungeon"],
  plains: ["town", "forest", "hills", "coast"],
  hills: ["forest", "plains", "mountain", "dungeon"],
  coast: ["harbor", "plains", "ruins"],
  swamp: ["forest", "ruins", "dungeon"],
  mountain: ["hills", "ruins", "dungeon"],
  ruins: ["coast", "swamp", "mountain", "dungeon"],
  dungeon: ["forest", "hills", "ruins"],
};

type Milestone = "awakening" | "coin-whisper" | "starfall-trail";

const milestones: { id: Milestone; title: string; condition: string; unlocks: Milestone[] }[] = [
  { id: "awakening", title: "雾港醒来", condition: "turn >= 0", unlocks: ["coin-whisper"] },
  { id: "coin-whisper", title: "铜币低语", condition: "flag.coin_awake == true", unlocks: ["starfall-trail"] },
  { id: "starfall-trail", title: "追寻坠星", condition: "explored_nodes >= 4", unlocks: [] },
];

const starterBar: StatusBar = {
  ...hud,
  custom_html: `<div class="hud-brand"><strong>{{world}}</strong><small>{{location}}</small></div>
<div class="hud-date"><span>第 {{day}} 日 · {{phase}}</span><small>{{weather}}</small></div>
<div class="hud-vitals"><span>HP {{hp}}/{{hp_max}}</span><span>SP {{sp}}/{{sp_max}}</span><span>AP {{ap}}</span><span>饱腹 {{hunger}}/{{hunger_max}}</span></div>
<div class="hud-purse"><span>Lv.{{level}}</span><span>💰 {{gold}}</span><span>{{weight}}/{{max_weight}}kg</span></div>`,
  custom_css: `.hud-brand, .hud-date { display: grid; gap: 2px; }
.hud-brand strong { color: #d4bd78; font: 600 20px/1.2 "Noto Serif SC", serif; }
.hud-brand small, .hud-date small { color: #98958b; font-size: 12px; }
.hud-vitals, .hud-purse { display: flex; align-items: center; gap: 8px; }
.hud-vitals span { padding: 3px 10px; border: 1px solid #ffffff2e; border-radius: 999px; font-size: 12px; }
.hud-vitals span:first-child { border-color: #e07a5f; color: #f1937f; }
.hud-purse { margin-inline-start: auto; }`,
};

export const starterWork = {
  id: "starter",
  creator_name: "澜庭汐屿",
  name: "zozo",
  tagline: "每一步，都会长出新的世界",
  description:
    "群星坠落后的第七纪，海图上的岸线每夜都在改写。你在一座起雾的港口醒来，手心攥着一枚铜币：有人对你说谎时，它会轻轻应声。前方还没有路。你每做一次选择，世界才在那里长出来。",
  status: "published",
  play_count: 0,
  config: {
    genre: "日式二次元RPG",
    tone: "青春冒险，羁绊与勇气，温暖治愈的幻想，始终留着希望",
    opening:
      "黎明的风穿过鸟居，把雾推回海上。你在旧渔港的缆绳堆旁醒来，掌心那枚没有花纹的铜币还是温的。栈桥尽头亮着一盏灯，守灯人沈砚站在灯下，像是已经等了你很久。",
    style_suffix: "日式动画风格，光线通透，色彩清新饱满，背景细节丰富，柔光，画面中没有文字和水印",
    model: "deepseek-v4-pro",
    system: {
      safety_zone_interval: 5,
      threat_growth: 0.65,
      hunger_cost: 2,
      ap_cost: 1,
      max_generated_scenes: 40,
      autosave_turns: 5,
      image_quality: "medium",
      image_generation: true,
      npc_portraits: true,
      permadeath: false,
    },
    terrain_rules: terrainRules,
    rules: [
      "玩家可以自由表达任何行动，永远先判断世界状态再给结果。",
      "失败必须推动故事，而不是让叙事停滞。",
      "新地形必须与当前地形自然衔接。",
      "每发现 5 个普通节点，必须出现一个安全区。",
      "距离起点越远，威胁、难度与奖励同步提高。",
    ],
    scripts: [
      {
        id: "first-coin",
        when: "turn >= 2 && flag.coin_awake != true",
        // biome-ignore lint/suspicious/noThenProperty: a script is data, which nobody awaits
        then: "触发铜币低语事件；写入 flag.coin_awake=true",
        priority: 80,
      },
      {
        id: "safe-haven",
        when: "discovered_nodes % 5 == 0",
        // biome-ignore lint/suspicious/noThenProperty: a script is data, which nobody awaits
        then: "下一个生成节点必须为安全区",
        priority: 100,
      },
    ],
    story_nodes: milestones,
    ui: { ...gameScreen, components: { ...gameScreen.components, hud: starterBar } },
  },
};
