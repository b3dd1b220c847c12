import { fromEvent, map } from 'rxjs';

/** Every click on the page, and whether it fell inside the element, even if it has removed its own target since, or in a dialog or menu. */
export function clicksAround(element: Element) {
  const isLayer = (place: EventTarget) => place instanceof Element && place.matches('.cdk-overlay-container');
  return fromEvent<MouseEvent>(document, 'click').pipe(
    map((event) => {
      const path = event.composedPath();
      return { event, isInside: path.includes(element), isInOverlay: path.some(isLayer) };
    }),
  );
}
