import { TestBed } from '@angular/core/testing';
import { Overlays } from '@ui/overlays';
import { UserService } from '../directory/user.service';
import { restUser, setUpDirectory } from '../testing/test-directory';
import { ProfilePage } from './profile.page';

it('shows the name of the own account as soon as it is known, unless one has typed another', async () => {
  const { backend } = setUpDirectory();
  backend.answer = () => ({ success: restUser('ana-desk') });
  const namesFor = async (typed?: string) => {
    const dialog = TestBed.inject(Overlays).open(ProfilePage);
    TestBed.tick();
    const field = document.querySelector('input')!;
    const first = field.value;
    if (typed) field.value = typed;
    if (typed) field.dispatchEvent(new Event('input'));
    await TestBed.inject(UserService).fetchUser('ana-desk');
    TestBed.tick();
    const names = [first, field.value];
    await dialog.dismiss();
    return names;
  };
  expect(await namesFor('Ana')).toEqual(['', 'Ana']);
  expect(await namesFor()).toEqual(['Server Name', 'Server Name']);
});
