import { TestBed } from '@angular/core/testing';
import { getUserInformationFromUserObject, type User } from '@core/records';
import { PeopleList } from './people-list';

const CROWD = Array.from({ length: 2000 }, (_, index) =>
  getUserInformationFromUserObject({ id: `p${index}`, fullName: `P ${index}` }),
);

it('draws few rows of thousands, and keeps the mark on its person while the list changes', () => {
  const fixture = TestBed.createComponent(PeopleList);
  const list = fixture.nativeElement as HTMLElement;
  const pressed: string[] = [];
  fixture.componentInstance.pressed.subscribe(({ person }) => pressed.push(person.id));
  const show = (people: User[]) => fixture.componentRef.setInput('sections', [{ people }]);
  const press = (...keys: string[]) => {
    for (const key of keys) {
      fixture.detectChanges();
      list.dispatchEvent(new KeyboardEvent('keydown', { key }));
    }
  };

  show(CROWD);
  fixture.detectChanges();
  list.querySelector('.place')!.scrollIntoView = vi.fn();
  press('End', 'ArrowDown', 'Enter', 'Home', 'ArrowDown', 'ArrowDown', 'Enter');
  expect(list.querySelectorAll('[role=option]').length).toBeLessThan(50);
  show(CROWD.slice(1));
  press('Enter');
  show(CROWD.slice(1).filter(({ id }) => id !== 'p2'));
  press('Enter');
  show([]);
  press('ArrowDown', 'Enter');
  expect(pressed).toEqual(['p1999', 'p2', 'p2', 'p3']);
});
