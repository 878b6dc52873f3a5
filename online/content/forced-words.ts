/** Nobody may send these, in whatever conversation, room or post. An administrator can change the list. */
export const forcedWords: string[] = ["代写违禁品", "出售账号"];
