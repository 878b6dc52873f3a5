export interface Nearness {
  /** Tells whether an element is near what is being read, and how high it is, until the result is called. */
  watch(element: Element | null, listener: (isNear: boolean, height: number) => void): () => void;
  /** Takes everything for near, until it is passed the next time. */
  bringAll(): void;
}

/** The box is asked for once its content is there. */
export function createNearness(findBox: () => HTMLElement | null): Nearness {
  const listeners = new Map<Element, (isNear: boolean, height: number) => void>();
  let observer: IntersectionObserver | undefined;
  return {
    watch(element, listener) {
      if (!element) return () => {};
      observer ??= new IntersectionObserver(
        entries => {
          // Whoever marks a long passage would copy only the end of it.
          const isMarking = getSelection()?.isCollapsed === false;
          for (const { target, isIntersecting, boundingClientRect } of entries)
            if (isIntersecting || !isMarking) listeners.get(target)?.(isIntersecting, boundingClientRect.height);
        },
        { root: findBox(), rootMargin: "150% 0px" },
      );
      listeners.set(element, listener);
      observer.observe(element);
      return () => {
        listeners.delete(element);
        observer?.unobserve(element);
      };
    },
    bringAll() {
      for (const listener of listeners.values()) listener(true, 0);
    },
  };
}
