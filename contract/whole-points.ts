/** What is paid for something. A part of a point costs a whole one, but 100 units at 0.07 cost 7, not 7.000000000000001. */
export const wholePoints = (price: number): number => Math.ceil(Number(price.toFixed(6)));
