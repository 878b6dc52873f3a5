const OFFENCE = /强制违规|违规行为|已被拦截|请勿违规|平台拦截/;

/** What a reader is warned of when the service has refused a message for its words. Empty for every other refusal. */
export const warningOf = (refusal: string): string =>
  OFFENCE.test(refusal) ? "当前处于违规行为，请勿违规。你的这条消息已被平台拦截，请更换健康内容后再试。" : "";
