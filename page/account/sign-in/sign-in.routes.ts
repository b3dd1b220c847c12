import type { Routes } from '@angular/router';
import { SignedOutGuard, VerifyGuard } from '../auth/guards';

export const signInRoutes: Routes = [
  { path: '', pathMatch: 'full', redirectTo: 'welcome' },
  {
    path: 'welcome',
    canActivate: [SignedOutGuard],
    loadComponent: () => import('./welcome.page').then((file) => file.WelcomePage),
  },
  {
    path: 'register',
    canActivate: [SignedOutGuard],
    loadComponent: () => import('./phone/register.page').then((file) => file.RegisterPage),
  },
  {
    path: 'otp/:mobile',
    canActivate: [VerifyGuard],
    loadComponent: () => import('./phone/otp.page').then((file) => file.OtpPage),
  },
];
