// Records that go to pages of the site tell times in whole Unix seconds.

export const unixNow = (): number => Math.floor(Date.now() / 1000);

/** 0 for a time that can't be read. */
export const unixSeconds = (time: string): number => Math.floor(Date.parse(time) / 1000) || 0;
