import { inject } from '@angular/core';
import { type ActivatedRouteSnapshot, Router, type UrlTree } from '@angular/router';
import { ChatThreadInfoList } from '@core/columns';
import { DataShareService, type UrlNavigation } from '@core/state/data-share.service';

/** An address that shows one conversation alone. The list opens it once the start-up has brought it. */
export function enterConversationByUrl(route: ActivatedRouteSnapshot): UrlTree {
  inject(DataShareService).conversationNavigation = navigationOf(route);
  inject(ChatThreadInfoList).isConversationListVisible.set(false);
  return inject(Router).parseUrl('/');
}

/** The same beside the list. */
export function enterGroupByUrl(route: ActivatedRouteSnapshot): UrlTree {
  inject(DataShareService).groupNavigation = navigationOf(route);
  return inject(Router).parseUrl('/');
}

function navigationOf(route: ActivatedRouteSnapshot): UrlNavigation {
  return { groupId: route.paramMap.get('groupId') ?? '', isEnteredGroupByUrl: true };
}
