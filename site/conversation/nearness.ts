/** Tells whether an element is near what is being read, and how high it is, until the result is called. */
export type Nearness = (element: Element | null, listener: (isNear: boolean, height: number) => void) => () => void;

/** The box is asked for once its content is there. */
export function createNearness(findBox: () => HTMLElement | null): Nearness {
  const listeners = new Map<Element, (isNear: boolean, height: number) => void>();
  let observer: IntersectionObserver | undefined;
  return (element, listener) => {
    if (!element) return () => {};
    observer ??= new IntersectionObserver(
      entries => {
        for (const { target, isIntersecting, boundingClientRect } of entries)
          listeners.get(target)?.(isIntersecting, boundingClientRect.height);
      },
      { root: findBox(), rootMargin: "150% 0px" },
    );
    listeners.set(element, listener);
    observer.observe(element);
    return () => {
      listeners.delete(element);
      observer?.unobserve(element);
    };
  };
}
